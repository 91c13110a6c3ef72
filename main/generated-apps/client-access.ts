import { createHash, randomBytes } from "node:crypto";
import { request as ask } from "node:http";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { AppOpenRequest } from "#shared/bridge/app-calls.ts";
import {
  APP_NAME_PATTERN,
  appPrefixFor,
  deviceLabelFor,
  frameOrigin,
  upstreamPrefixFor,
  type AppHost,
} from "./addresses.ts";
import type { LabelOf } from "./frame-labels.ts";
import type { AppGatewayTarget } from "./gateway.ts";

/** Devices may let an app's cookie live for a year. */
const COOKIE_TTL_SECONDS = 366 * 24 * 3600;
const GRANT_MS = 60_000;
const PATIENCE_MS = 10_000;
const VALUE = /^[A-Za-z0-9_-]{20,256}$/;

/** What a device gave for a ticket: the cookie under which it shows one app, and for how many seconds. */
type ClientCookie = { cookie: string; lifetime: number };

/** The request in a form that can be trusted; undefined unless it is for an app of the device at the target. */
export function parseClientOpen(
  input: AppOpenRequest,
  target: AppGatewayTarget | undefined,
): AppOpenRequest | undefined {
  const { appName, deviceSn, baseUrl, openPath } = input;
  const base = URL.parse(baseUrl);
  if (!target || !APP_NAME_PATTERN.test(appName) || deviceSn !== target.deviceSn) return undefined;
  if (base?.origin !== target.origin || base.username || base.password) return undefined;
  if (openPath === undefined) return input;
  const path = `${appPrefixFor(appName)}access/open`;
  const url = URL.parse(openPath, target.origin);
  const parameters = [...(url?.searchParams ?? [])];
  const isTicket = parameters.length === 1 && parameters[0]?.[0] === "ticket" && VALUE.test(parameters[0][1]);
  const isPlain = openPath.length <= 1024 && openPath.startsWith(`${path}?`) && !openPath.includes("#");
  return isPlain && isTicket && url?.origin === target.origin && url.pathname === path ? input : undefined;
}

/** The one cookie of the app among those that the device sets; undefined for anything that would reach further. */
export function parseClientCookie(cookies: readonly string[], appName: string): ClientCookie | undefined {
  const name = `morvane_app_client_${createHash("sha256").update(appName).digest("hex").slice(0, 16)}`;
  const [setting, ...others] = cookies.filter((cookie) => cookie.startsWith(`${name}=`));
  if (setting === undefined || others.length || setting.length > 2048) return undefined;
  const [cookie = "", ...parts] = setting.split(";").map((part) => part.trim());
  const attributes = new Map(
    parts.map((part) => {
      const [key = "", ...value] = part.split("=");
      return [key.toLowerCase(), value.join("=")];
    }),
  );
  const lifetime = Number(attributes.get("max-age") || Number.NaN);
  const holds =
    VALUE.test(cookie.slice(name.length + 1)) &&
    attributes.has("httponly") &&
    !attributes.has("domain") &&
    attributes.get("path") === appPrefixFor(appName) &&
    Number.isInteger(lifetime) &&
    lifetime >= 1 &&
    lifetime <= COOKIE_TTL_SECONDS;
  return holds ? { cookie, lifetime } : undefined;
}

/** What one app may use in our windows. The page never sees the device's cookie, nor the device the page's. */
export type Access = {
  readonly host: AppHost;
  readonly deviceSn: string;
  /** The value of the cookie that the frame holds. */
  readonly key: string;
  cookie: string | undefined;
  ends: number;
  readonly holders: Set<object>;
};

type Grant = { access: Access; path: string; until: number };

/** Redeems tickets, and knows what each opened app may use. */
export class AppClientAccess {
  readonly #target: () => AppGatewayTarget | undefined;
  readonly #labelOf: LabelOf;
  readonly #accesses = new BoundedMap<string, Access>(200);
  readonly #grants = new BoundedMap<string, Grant>(200);

  constructor(target: () => AppGatewayTarget | undefined, labelOf: LabelOf = deviceLabelFor) {
    this.#target = target;
    this.#labelOf = labelOf;
  }

  /** Answers the address that the frame of this holder is to load. It opens the app once. */
  async open(holder: object, input: AppOpenRequest): Promise<string> {
    const target = this.#target();
    const wish = parseClientOpen(input, target);
    if (!wish || !target) throw new Error("APP_ACCESS_DENIED");
    const { appName, openPath, madeAt } = wish;
    const redeemed = openPath === undefined ? undefined : await redeem(target.origin, openPath, appName);
    // The device may have been changed for another one while it answered.
    if (this.#target()?.deviceSn !== target.deviceSn) throw new Error("APP_ACCESS_DENIED");

    const host = { appName, deviceLabel: this.#labelOf(target.deviceSn, appName, madeAt) };
    const origin = frameOrigin(host);
    const access = this.#accesses.get(origin) ?? {
      host,
      deviceSn: target.deviceSn,
      key: randomBytes(24).toString("base64url"),
      cookie: undefined,
      ends: 0,
      holders: new Set(),
    };
    access.cookie = redeemed?.cookie;
    access.ends = Date.now() + (redeemed?.lifetime ?? 0) * 1000;
    access.holders.add(holder);
    this.#accesses.set(origin, access);
    const grant = randomBytes(24).toString("base64url");
    const path = redeemed?.path ?? upstreamPrefixFor(appName);
    this.#grants.set(grant, { access, path, until: Date.now() + GRANT_MS });
    return `${origin}/@open?grant=${grant}`;
  }

  /** Opens the door once; undefined for a grant that was used, or isn't for this host. */
  enter(origin: string, grant: string | null): Grant | undefined {
    const given = this.#grants.get(grant ?? "");
    if (!given || frameOrigin(given.access.host) !== origin) return undefined;
    this.#grants.delete(grant ?? "");
    return given.until > Date.now() ? given : undefined;
  }

  accessOf = (origin: string): Access | undefined => this.#accesses.get(origin);

  /** Other windows may still show the app. */
  release(holder: object, appName: string): void {
    for (const [origin, access] of this.#accesses) {
      if (access.host.appName !== appName || !access.holders.delete(holder)) continue;
      if (!access.holders.size) this.#accesses.delete(origin);
    }
  }

  /** What belongs to another device than the present one is over. */
  targetChanged(): void {
    const { deviceSn } = this.#target() ?? {};
    if (deviceSn === undefined) return;
    for (const [origin, access] of this.#accesses) if (access.deviceSn !== deviceSn) this.#accesses.delete(origin);
  }
}

/** Uses the ticket in the place of a browser, which would go on to the device itself. */
function redeem(
  origin: string,
  openPath: string,
  appName: string,
): Promise<ClientCookie & { path: string | undefined }> {
  return new Promise((resolve, reject) => {
    const request = ask(new URL(openPath, origin), { timeout: PATIENCE_MS }, (answer) => {
      answer.resume();
      const cookie = parseClientCookie(answer.headers["set-cookie"] ?? [], appName);
      const path = URL.parse(answer.headers.location ?? "", origin)?.pathname;
      if (cookie) resolve({ ...cookie, path: path?.startsWith(appPrefixFor(appName)) ? path : undefined });
      else reject(new Error(`the device doesn't open this app (${answer.statusCode})`));
    });
    request.on("timeout", () => request.destroy(new Error("the device doesn't answer")));
    request.on("error", reject).end();
  });
}
