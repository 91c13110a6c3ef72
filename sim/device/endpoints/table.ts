import type { Endpoint } from "../device.ts";
import { agentEndpoints } from "./agents.ts";
import { chatEndpoints } from "./chat.ts";
import { connectorEndpoints } from "./connectors.ts";
import { fileEndpoints } from "./files.ts";
import { gatewayEndpoints } from "./gateway.ts";
import { systemEndpoints } from "./system.ts";

/** Answered to anybody. */
export const openEndpoints: readonly Endpoint[] = gatewayEndpoints;

/** Answered to clients with a device token. A new family of endpoints joins here. */
export const tokenEndpoints: readonly Endpoint[] = [
  ...chatEndpoints,
  ...agentEndpoints,
  ...connectorEndpoints,
  ...systemEndpoints,
  ...fileEndpoints,
];
