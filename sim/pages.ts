import { request } from "node:http";
import { readFile } from "node:fs/promises";
import { join, normalize, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import {
  CLOUD_PROXY_PREFIXES,
  HOSTED_STARTS_MARK,
  PORTALS_MARK,
  TILES_MARK,
  TRACKING_MARK,
  TUNNEL_DOMAIN_MARK,
} from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import { DEMO_ACCOUNTS_MARK } from "#shared/demo-accounts.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { SIMULATED_HOSTS_MARK } from "#shared/simulated-hosts.ts";
import { OUTSIDE_STAND_IN_MARK } from "#shared/outside-stand-in.ts";
import { pageFileHeaders } from "#shared/page-files.ts";
import { HOSTED_START_HOST } from "./cloud/hosted-messengers.ts";
import { TUNNEL_DOMAIN } from "./device/endpoints/tunnel-grant.ts";
import { outsideStandIn } from "./cloud/outside/pages.ts";
import { serve } from "./http/serve.ts";
import type { Incoming, Listener, Reply } from "./http/serve.ts";
import { simulatedGateway } from "./cloud/tracking/gateway.ts";
import { mapTemplates } from "./map-tiles.ts";
import { demoAccounts, SIMULATED_WECHAT } from "./seeds.ts";
import { ownPages } from "./http/own-pages.ts";

/** Browsers keep a sign-in for each address, so the pages should come back at the same one. */
const USUAL_PORT = 18_283;

/** Serves the built pages to any browser, and the clouds below the pages' own origin. */
export async function servePages(
  folder: string,
  port: number | undefined,
  gateways: Record<Region, string>,
  rented: Record<string, string> = {},
): Promise<Listener> {
  const marks = {
    [SIMULATED_HOSTS_MARK]: JSON.stringify(rented),
    [DEMO_ACCOUNTS_MARK]: JSON.stringify(demoAccounts),
    "wechat-app-id": SIMULATED_WECHAT.appId,
    "simulated-wechat-page": gateways.CN + SIMULATED_WECHAT.page,
    [OUTSIDE_STAND_IN_MARK]: outsideStandIn(gateways),
    [TUNNEL_DOMAIN_MARK]: TUNNEL_DOMAIN,
    [HOSTED_STARTS_MARK]: HOSTED_START_HOST,
    [TRACKING_MARK]: JSON.stringify(simulatedGateway(gateways.Global)),
    [PORTALS_MARK]: JSON.stringify(gateways),
    [TILES_MARK]: JSON.stringify(mapTemplates(gateways)),
  };
  const at = (port: number) =>
    serve({
      port,
      answer: async (incoming) => {
        for (const region of REGIONS) {
          const prefix = CLOUD_PROXY_PREFIXES[region];
          if (incoming.path.startsWith(`${prefix}/`)) return forward(incoming, gateways[region], prefix.length);
        }
        if (incoming.method !== "GET" && incoming.method !== "HEAD") return { status: 405 };
        return file(folder, incoming, marks);
      },
    });
  const pages = await (port === undefined ? at(USUAL_PORT).catch(() => at(0)) : at(port));
  for (const name of [pages.host, "localhost"]) ownPages.add(`http://${name}:${pages.port}`);
  return pages;
}

async function file(folder: string, { path, search }: Incoming, marks: Record<string, string>): Promise<Reply> {
  const name = decoded(path);
  const place =
    name === undefined ? undefined : normalize(join(folder, name.endsWith("/") ? `${name}index.html` : name));
  if (!place?.startsWith(normalize(folder + sep))) return { status: 404 };
  const bytes = await readFile(place).catch(() => undefined);
  if (!bytes) return { status: 404 };
  const isStart = place === join(folder, "index.html");
  return {
    status: 200,
    headers: pageFileHeaders(place, search),
    bytes: isStart ? withMarks(bytes, marks) : bytes,
  };
}

/** What the pages learn from their host in the application. */
const withMarks = (page: Buffer, marks: Record<string, string>): string => {
  const elements = Object.entries(marks).map(
    ([name, content]) => `<meta name="${name}" content="${content.replaceAll('"', "&quot;")}" />`,
  );
  return page.toString().replace("<head>", `<head>${elements.join("")}`);
};

function decoded(path: string): string | undefined {
  try {
    const name = decodeURIComponent(path);
    return name.includes("\0") ? undefined : name;
  } catch {
    return undefined;
  }
}

function forward(
  { method, path, search, headers, body, gone }: Incoming,
  target: string,
  skip: number,
): Promise<Reply | "cut"> {
  const address = target + path.slice(skip) + (search && `?${search}`);
  return new Promise((resolve) => {
    // Whose page asks has been looked at already.
    const { host, origin } = new URL(target);
    const asIfDirect = { ...headers, host, ...(headers.origin && { origin }) };
    const sent = request(address, { method, headers: asIfDirect, signal: gone });
    sent.on("error", () => resolve("cut"));
    sent.on("response", (answer) => {
      const kept = Object.entries(answer.headers).flatMap(([name, value]) =>
        typeof value === "string" && !/^(connection|keep-alive|transfer-encoding)$/.test(name) ? [[name, value]] : [],
      );
      resolve({
        status: answer.statusCode ?? 502,
        headers: Object.fromEntries(kept) as Record<string, string>,
        stream: (response) => void pipeline(answer, response).catch(() => {}),
      });
    });
    sent.end(body);
  });
}
