import { decodedPart } from "#shared/decoded-part.ts";

const CONNECTORS = /^\/workspace\/connectors(\/|$)/;

/** A page of the workspace that closing the settings may lead to. It never opens settings again. */
export function safeConnectorReturnTo(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const address = value.trim();
  // oxlint-disable-next-line no-control-regex
  if (address.length > 2048 || /[\\#\u0000-\u001f\u007f]/.test(address)) return undefined;
  const queryAt = address.indexOf("?");
  const path = queryAt < 0 ? address : address.slice(0, queryAt);
  if (!/^\/workspace(\/|$)/.test(address)) return undefined;
  if (queryAt >= 0 && new URLSearchParams(address.slice(queryAt)).has("settings")) return undefined;
  const decoded = decodedPart(path);
  if (decoded === undefined || decoded.includes("\\") || CONNECTORS.test(decoded)) return undefined;
  return decoded.split("/").some((segment) => segment === "." || segment === "..") ? undefined : address;
}
