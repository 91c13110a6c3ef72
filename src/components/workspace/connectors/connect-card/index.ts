import { laterComponent } from "#src/hooks/later-module.ts";

export const ChannelConnectCard = laterComponent(async () => (await import("./channel-card.tsx")).ChannelConnectCard);
export { ConnectorConnectCard } from "./connector-card.tsx";
