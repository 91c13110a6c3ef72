/** What an app has said about outside services. */
export type ConnectorWish = { type: "morvane:connectors" | "morvane:authorize"; data: Record<string, unknown> };
export const isConnectorWish = (data: Record<string, unknown>): boolean =>
  data["type"] === "morvane:connectors" || data["type"] === "morvane:authorize";
