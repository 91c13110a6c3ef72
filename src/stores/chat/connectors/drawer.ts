/** Any part of a page may ask for the connectors of the chat; whoever shows them listens. */
const OPEN_CHAT_CONNECTORS_EVENT = "morvane:open-chat-connectors";

export type OpenConnectorsRequest = { focusProviderId?: string };

export function requestOpenChatConnectorsDrawer(request: OpenConnectorsRequest = {}): void {
  window.dispatchEvent(new CustomEvent(OPEN_CHAT_CONNECTORS_EVENT, { detail: request }));
}

export function subscribeOpenChatConnectorsDrawer(handler: (request: OpenConnectorsRequest) => void): () => void {
  if (typeof window === "undefined") return () => {};
  const listener = (event: Event) => handler((event as CustomEvent<OpenConnectorsRequest | null>).detail ?? {});
  window.addEventListener(OPEN_CHAT_CONNECTORS_EVENT, listener);
  return () => window.removeEventListener(OPEN_CHAT_CONNECTORS_EVENT, listener);
}
