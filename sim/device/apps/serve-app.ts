import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { ServerResponse } from "node:http";
import { extname, join, resolve } from "node:path";
import { anything, flag, oneOf, optional, readJson, record, text } from "#shared/readers.ts";
import type { Incoming, Reply } from "../../http/serve.ts";
import { pageInLanguageOf } from "../chinese/in-language.ts";
import type { Device } from "../device.ts";
import { notFound } from "../replies.ts";
import { bearerOf, grantOf } from "../tokens.ts";
import { appsOf, findApp, secret, type SimulatedApp, wake } from "./apps.ts";
import { askToAct, platformActionsOf } from "./platform-actions.ts";
import { currentVersion } from "./versions.ts";

const PAGES = join(import.meta.dirname, "pages");
/** What an entry of an app has that agents have made. */
export const FIELDS = "src/fields.json";
/** Some have a page of their own; the others keep a list. */
export const hasOwnPage = (app: string): boolean => existsSync(join(PAGES, app));
const COOKIE_S = 3600;
const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".wav": "audio/wav",
};

const clientCookie = (app: string): string =>
  `morvane_app_client_${createHash("sha256").update(app).digest("hex").slice(0, 16)}`;

/** The app to which an address belongs, and the path within it. */
export function appAddress(path: string): { app: string; part: string; rest: string } | undefined {
  const [, app, part, rest = ""] =
    /^\/api\/v1\/apps\/([a-z][a-z0-9-]*)\/(http|preview|access)(?:\/(.*))?$/.exec(path) ?? [];
  return app && part ? { app, part, rest } : undefined;
}

/** Devices that ask for it let only those see an app who have opened it with a ticket. */
export function mayShowApp(device: Device, app: string, cookies: string | undefined): boolean {
  if (!device.clientAccess) return true;
  const held = new RegExp(`(?:^|; )${clientCookie(app)}=([^;]*)`).exec(cookies ?? "")?.[1] ?? "";
  const client = appsOf(device).clients.get(held);
  return client?.app === app && client.ends > device.world.now();
}

/** Serves the pages of apps and what they store. They know nothing of the device's own tokens. */
export async function serveApp(device: Device, asked: Incoming): Promise<Reply | undefined> {
  const address = appAddress(asked.path);
  const app = address && findApp(device, address.app);
  if (!address || !app) return address && notFound("no such app");
  if (address.part === "access") return open(device, app.name, asked);
  const isOwner = grantOf(device, bearerOf(asked.headers.authorization)) !== undefined;
  if (!isOwner && !mayShowApp(device, app.name, asked.headers.cookie)) return expired;
  wake(device, app);
  if (app.effective_state !== "running") return { status: 503, bytes: `${app.display_name} isn't running` };
  return answer(device, app, address.rest, asked);
}

/** A frame within a page of another address gets only cookies that are meant for that. */
const cookieReach = (headers: Incoming["headers"]): string =>
  headers["sec-fetch-site"] === "cross-site" ? "SameSite=None; Secure; Partitioned" : "SameSite=Lax";

function open(device: Device, app: string, { query, headers }: Incoming): Reply {
  const { tickets, clients } = appsOf(device);
  const ticket = query.get("ticket") ?? "";
  if (tickets.get(ticket) !== app) return { status: 403, bytes: "this ticket opens nothing" };
  tickets.delete(ticket);
  const value = secret();
  clients.set(value, { app, ends: device.world.now() + COOKIE_S * 1000 });
  const path = `/api/v1/apps/${app}/`;
  return {
    status: 302,
    headers: {
      location: `${path}http/`,
      "set-cookie": `${clientCookie(app)}=${value}; Path=${path}; HttpOnly; ${cookieReach(headers)}; Max-Age=${COOKIE_S}`,
    },
  };
}

const expired: Reply = {
  status: 401,
  headers: { "content-type": "text/html; charset=utf-8" },
  bytes: `<!doctype html><title>Closed</title><p>Open this app again.</p>
<script>parent.postMessage({ type: "morvane:access-expired" }, "*")</script>`,
};

async function answer(device: Device, of: SimulatedApp, rest: string, asked: Incoming): Promise<Reply> {
  const app = of.name;
  const { data, targets } = appsOf(device);
  const [first, key = ""] = rest.split("/");
  if (first === "data") {
    if (asked.method === "PUT") data.set(`${app}/${key}`, asked.body.toString());
    return { status: 200, bytes: data.get(`${app}/${key}`) ?? "" };
  }
  if (first === "act") return act(device, app, key, asked);
  if (rest === "fields")
    return { status: 200, json: JSON.parse(currentVersion(device, of).files.get(FIELDS) ?? '["What"]') as unknown };
  if (rest === "targets")
    return { status: 200, json: { device: `http://${device.host}:${device.port}`, others: targets } };
  if (rest === "form") {
    const fields = [...new URLSearchParams(asked.body.toString())].map(([name, value]) => `${name}: ${value}`);
    return { status: 200, headers: { "content-type": "text/plain; charset=utf-8" }, bytes: fields.join("\n") };
  }
  if (rest === "export") {
    const headers = { "content-type": "text/csv", "content-disposition": 'attachment; filename="export.csv"' };
    return { status: 200, headers, bytes: "what,how much\nrent,1180\n" };
  }
  if (rest === "letters.woff2") {
    const { resolve: find } = createRequire(import.meta.url);
    const bytes = await readFile(find("@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"));
    return { status: 200, headers: { "content-type": "font/woff2" }, bytes };
  }
  if (rest === "moved") return { status: 302, headers: { location: `/api/v1/apps/${app}/http/second.html` } };
  if (rest === "stream") return { status: 200, headers: { "content-type": "text/event-stream" }, stream: count };
  if (rest === "bytes") return { status: 200, bytes: new Uint8Array(Number(asked.query.get("n")) || 0) };
  return styled(
    device,
    await page(app, rest || "index.html"),
    of,
    currentVersion(device, of).files.get("src/style.css"),
  );
}

const wish = record({
  kind: oneOf("grant", "confirm"),
  action: text(200),
  params: optional(anything),
  summary: optional(text(2000)),
  irreversible: optional(flag),
});

/** An app wants something done in the owner's name, or asks what became of it. */
function act(device: Device, app: string, id: string, { method, body }: Incoming): Reply {
  if (method !== "POST") {
    const one = platformActionsOf(device).pending.find((known) => known.id === id);
    return { status: one ? 200 : 404, bytes: one?.status ?? "unknown" };
  }
  const asked = readJson(body.toString(), wish);
  return asked ? { status: 200, json: { id: askToAct(device, { ...asked, app }).id } } : { status: 400 };
}

/** An app that streams: a number every 200 ms, from 1. */
function count(response: ServerResponse): void {
  let number = 0;
  const timer = setInterval(() => response.write(`data: ${++number}\n\n`), 200);
  response.on("close", () => clearInterval(timer));
}

/** Some know by themselves in which language they are shown. */
const pageInLanguage = (device: Device, app: string, html: string): string =>
  ["household-budget", "intruder"].includes(app) ? html : pageInLanguageOf(device, html);

/** Its name, and what its versions change, can be seen in the page itself. */
const styled = (device: Device, reply: Reply, { name, display_name }: SimulatedApp, css = ""): Reply =>
  reply.headers?.["content-type"] === types[".html"] && reply.bytes
    ? {
        ...reply,
        bytes: pageInLanguage(device, name, Buffer.from(reply.bytes as Uint8Array).toString())
          .replace("<title>App<", () => `<title>${display_name.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}<`)
          .replace("<main", `<style>${css}</style>\n<main`),
      }
    : reply;

async function page(app: string, file: string): Promise<Reply> {
  for (const folder of [app, "any"]) {
    const path = resolve(PAGES, folder, file);
    if (!path.startsWith(join(PAGES, folder))) break;
    try {
      const bytes = await readFile(path);
      return { status: 200, headers: { "content-type": types[extname(file)] ?? "text/plain" }, bytes };
    } catch {
      // The next folder may have it.
    }
  }
  return { status: 404, bytes: "no such page" };
}
