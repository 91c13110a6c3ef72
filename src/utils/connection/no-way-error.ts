import { LocalTransportError } from "#src/services/local-server/index.ts";

/** Nothing leads to the device now. Users read of it as of any request that finds nobody. */
export class NoWayError extends LocalTransportError {
  constructor(message: string, code: "network_unreachable" | "timeout" = "network_unreachable") {
    super(message, code, "connect", 0, false);
  }
}
