import { LOCAL_SERVER_PORT } from "#src/constants/local-server.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";

export type ManualTarget = { host: string; port: number };

const bare = (host: string) => host.replace(/^\[|\]$/g, "").toLowerCase();

/** Whether a connection leads to the address. */
export const isAt = (connection: ManualTarget | null, { host, port }: ManualTarget): boolean =>
  connection !== null && bare(connection.host) === bare(host) && connection.port === port;

export const addressText = ({ host, port }: ManualTarget): string =>
  `${host.includes(":") ? `[${host}]` : host}:${port}`;

/** What somebody has typed: a name, an IPv4 or IPv6 address, with or without a port, or a whole web address. */
export function parseDevLanTarget(
  hostInput: string,
  portInput = "",
  fallbackPort = LOCAL_SERVER_PORT,
): ManualTarget | undefined {
  const typed = plainTyped(hostInput);
  // Several colons without brackets are an IPv6 address without a port.
  const whole = /^[\da-f:]+(%\w+)?$/i.test(typed) && typed.split(":").length > 2 ? `[${typed}]` : typed;
  const url = typed ? URL.parse(whole.includes("://") ? whole : `http://${whole}`) : null;
  // Browsers don't agree on what else may stand in a name.
  if (!url || !/^(\[[\da-f:.]+\]|\w[\w.-]*)$/i.test(url.hostname)) return undefined;
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) return undefined;
  const port = Number(url.port || plainTyped(portInput) || fallbackPort);
  const host = bare(url.hostname);
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? { host, port } : undefined;
}
