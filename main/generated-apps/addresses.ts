import { createHash } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";

export const APP_NAME_PATTERN = /^[a-z][a-z0-9-]{2,31}$/;
const DEVICE_LABEL_PATTERN = /^d[0-9a-f]{16}$/;
const GATEWAY_HOST_SUFFIX = "localhost";

/** Stands for a device in host names, which hold no capitals and tell nothing of its number. */
export const deviceLabelFor = (deviceSn: string): string =>
  `d${createHash("sha256").update(deviceSn).digest("hex").slice(0, 16)}`;

export type AppHost = { appName: string; deviceLabel: string };

const appHost = (appName = "", deviceLabel = ""): AppHost | undefined =>
  APP_NAME_PATTERN.test(appName) && DEVICE_LABEL_PATTERN.test(deviceLabel) ? { appName, deviceLabel } : undefined;

/** The host names of frames in our pages. Each app of each device has an origin of its own, for each account (`frame-labels.ts`). */
const FRAME_HOST = /^(.+)--([^-]+)--app\.localhost$/;
export const FRAME_HOSTS = "*--app.localhost";
export const frameOrigin = ({ appName, deviceLabel }: AppHost): string =>
  `http://${appName}--${deviceLabel}--app.localhost`;
export const parseFrameHost = (host: string | undefined): AppHost | undefined => {
  const [, appName, label] = FRAME_HOST.exec(host ?? "") ?? [];
  return appHost(appName, label);
};

/** The host names for other browsers. Nobody can register one of this form. */
export function parseGatewayHost(hostHeader: string | undefined, port: number): AppHost | undefined {
  const [host = "", given] = (hostHeader ?? "").trim().toLowerCase().split(":");
  const labels = host.split(".");
  if (given !== String(port) || labels.length !== 3 || labels[2] !== GATEWAY_HOST_SUFFIX) return undefined;
  return appHost(labels[0], labels[1]);
}

/** Below this the device has all that belongs to an app. */
export const appPrefixFor = (appName: string): string => `/api/v1/apps/${appName}/`;
/** Below this it serves the app's own pages. */
export const upstreamPrefixFor = (appName: string): string => `${appPrefixFor(appName)}http/`;

/** The device may decode what looks like one piece of a path here. */
function staysWithin(prefix: string, path: string): boolean {
  if (!/%(?:2f|5c|2e)|\\/i.test(path)) return path.startsWith(prefix);
  const decoded = path.replace(/%2f|%5c|\\/gi, "/").replace(/%2e/gi, ".");
  return path.startsWith(prefix) && new URL(decoded, "http://device").pathname.startsWith(prefix);
}

/** Where a request of another browser goes on the device; undefined for one that would leave the app. */
export function resolveUpstreamUrl(targetOrigin: string, appName: string, rawUrl: string): URL | undefined {
  const asked = URL.parse(rawUrl, "http://localhost");
  if (!asked) return undefined;
  const prefix = upstreamPrefixFor(appName);
  return withinTarget(targetOrigin, prefix, prefix + asked.pathname.replace(/^\//, "") + asked.search);
}

/** The same for a frame, whose addresses are the device's own. */
export function resolveFrameUrl(targetOrigin: string, appName: string, rawUrl: string): URL | undefined {
  const asked = URL.parse(rawUrl, "http://localhost");
  return asked ? withinTarget(targetOrigin, appPrefixFor(appName), asked.pathname + asked.search) : undefined;
}

function withinTarget(targetOrigin: string, prefix: string, pathWithQuery: string): URL | undefined {
  const url = URL.parse(pathWithQuery, `${targetOrigin}/`);
  return url?.origin === targetOrigin && staysWithin(prefix, url.pathname) ? url : undefined;
}

/** Redirects of the app within itself become paths that the browser can follow; all others pass unchanged. */
export function rewriteUpstreamLocation(location: string, appName: string, targetOrigin: string | undefined): string {
  const prefix = upstreamPrefixFor(appName);
  const url = URL.parse(location, `${targetOrigin ?? "http://none"}/`);
  const isOwn = location.startsWith(prefix) || (targetOrigin !== undefined && url?.origin === targetOrigin);
  if (!url || !isOwn || !url.pathname.startsWith(prefix)) return location;
  // Two slashes at the beginning would name another host.
  return `/${(url.pathname.slice(prefix.length) + url.search + url.hash).replace(/^[/\\]+/, "")}`;
}

const SAFE_METHODS = ["GET", "HEAD", "OPTIONS"];

/** "same-site" would be another app. */
const isAllowedGatewayFetchSite = (site: string): boolean => site === "same-origin" || site === "none";

export function isOwnGatewayOrigin(
  originHeader: string | undefined,
  hostHeader: string | undefined,
  port: number,
): boolean {
  const origin = URL.parse(originHeader ?? "");
  if (origin?.protocol !== "http:" || !parseGatewayHost(origin.host, port)) return false;
  return origin.host === hostHeader?.trim().toLowerCase();
}

/** Whether a request comes from the app itself, or from a user who has typed its address. */
export function isAllowedGatewayRequest(headers: IncomingHttpHeaders, method: string, port: number): boolean {
  const site = headers["sec-fetch-site"];
  if (typeof site === "string") return isAllowedGatewayFetchSite(site);
  if (headers.origin !== undefined) return isOwnGatewayOrigin(headers.origin, headers.host, port);
  return SAFE_METHODS.includes(method.toUpperCase());
}

/** Every browser names the page that opens a socket, and no other program's is to be let in. */
export const isAllowedGatewayUpgrade = (headers: IncomingHttpHeaders, port: number): boolean =>
  isOwnGatewayOrigin(headers.origin, headers.host, port);
