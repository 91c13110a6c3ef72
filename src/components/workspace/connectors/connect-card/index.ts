export { ChannelConnectCard } from "./channel-card.tsx";
export { ConnectorConnectCard } from "./connector-card.tsx";
