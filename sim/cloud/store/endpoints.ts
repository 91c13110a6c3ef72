import { randomUUID } from "node:crypto";
import { optional, or, plainRecord, type Reader, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../../http/routes.ts";
import type { Cloud } from "../cloud.ts";
import { cloudApiEnvelope, Refusal } from "../envelopes.ts";
import { bearerOfAnyFamily, family, type Member, pages } from "../families.ts";
import { bannerOf, CATALOGUE, coverOf, type StoreApp } from "./catalogue.ts";
import { inChinese } from "./in-chinese.ts";

const BASE = "/agent/v1/api/store";
const MOST_IN_A_PAGE = 100;

type Store = {
  /** Devices at work on an app, as they have reported: "SN asset". */
  running: Set<string>;
  /** What a device may report, by the token that came with its order. */
  orders: Map<string, { sn: string; asset: string }>;
};
const stores = new WeakMap<Cloud, Store>();
function storeOf(cloud: Cloud): Store {
  const store = stores.get(cloud) ?? {
    running: new Set(),
    orders: new Map(),
  };
  stores.set(cloud, store);
  return store;
}

/** What this region's store has. */
const catalogueOf = ({ region }: Cloud): readonly StoreApp[] =>
  region === "CN" ? CATALOGUE.map(inChinese) : CATALOGUE;

const listed = (cloud: Cloud, { scene, ...app }: StoreApp) => ({
  ...app,
  banner_url: scene && `${cloud.url()}/sim/store/${app.slug}/banner.svg`,
  cover_url: scene && `${cloud.url()}/sim/store/${app.slug}/cover.svg`,
  icon_url: scene && `${cloud.url()}/sim/store/${app.slug}/cover.svg`,
});

const target: Reader<Record<string, unknown>> = or(plainRecord, {});
const order = record({
  device_sn: text(64),
  target,
  device_access_token: optional(text()),
});

function dispatch({ cloud }: Member, method: string, id: string, sn: string, target: Record<string, unknown>) {
  const app = catalogueOf(cloud).find(({ asset_id }) => asset_id === id);
  if (!app) throw new Refusal("not_found", "STR0001");
  const store = storeOf(cloud);
  // The device is at it already, and has said so.
  if (store.running.has(`${sn} ${id}`)) throw new Refusal("conflict", "STR0004");
  const wanted = target["accepted_release_id"];
  if (method === "store.qapp.update" && wanted !== app.release_id) throw new Refusal("conflict", "STR0006");
  const token = randomUUID();
  store.orders.set(token, { sn, asset: id });
  return {
    method,
    attempt_id: `attempt-${randomUUID()}`,
    job_epoch: 1,
    asset: {
      id,
      kind: "qapp",
      display_name: app.name,
      slug: app.slug,
      icon_emoji: app.icon_emoji,
      icon_image: app.scene && `data:image/svg+xml;base64,${Buffer.from(coverOf(app)).toString("base64")}`,
    },
    release: { id: app.release_id, version: app.version, artifact_id: `artifact-${app.slug}` },
    artifact: {
      download_url: `${cloud.url()}/sim/store/${app.slug}/package.qapp`,
      expires_at: new Date((cloud.now() + 3600) * 1000).toISOString(),
      payload_sha256: "0".repeat(64),
      manifest_sha256: "0".repeat(64),
      size_bytes: app.size_bytes,
    },
    target: { ...target, device_sn: sn },
    callback: { url: `${cloud.url()}/sim/store/report`, token },
  };
}

const ordered = (
  method: string,
  context: Member,
  id: string,
  body: { device_sn: string; target: Record<string, unknown> },
) => {
  const { cloud, account } = context;
  if (cloud.devices.bindingOf(body.device_sn)?.owner !== account.id) throw new Refusal("forbidden", "STR0002");
  return dispatch(context, method, id, body.device_sn, body.target);
};

/** Apps that the cloud offers, and the orders for devices to get them. */
export const appStore = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", `${BASE}/qapps`, noBody, ({ query }, { cloud }) => {
    const size = Math.min(Number(query.get("page_size")) || 50, MOST_IN_A_PAGE);
    const page = Math.max(Number(query.get("page")) || 1, 1);
    const include = query.get("include");
    const offered = catalogueOf(cloud).filter(({ source }) => include === "community" || source !== "community");
    const photos = {
      asset_id: "builtin-photos",
      slug: "photos",
      name: "",
      description: "",
      cover_url: "",
      banner_url: "",
    };
    return {
      items: offered.slice((page - 1) * size, page * size).map((app) => listed(cloud, app)),
      total: offered.length,
      ...(include === "builtin" && { builtin: [photos] }),
    };
  }),
  route("POST", `${BASE}/assets/:id/install`, order, ({ params, body }, context) =>
    ordered("store.qapp.install", context, params.id, body),
  ),
  route("POST", `${BASE}/assets/:id/update`, order, ({ params, body }, context) =>
    ordered("store.qapp.update", context, params.id, body),
  ),
  route("POST", `${BASE}/submissions/:id/cancel`, noBody, ({ params }, { cloud }) => {
    // Somebody is looking at it already.
    if (params.id.includes("reviewing")) throw new Refusal("conflict", "STR0004");
    cloud.state.takenBack.push(params.id);
    return { id: params.id, status: "cancelled" };
  }),
  route("POST", `${BASE}/assets/:id/take-down`, or(plainRecord, {}), ({ params }, { cloud }) => {
    if (params.id.includes("gone")) throw new Refusal("not_found", "STR0001");
    cloud.state.takenBack.push(params.id);
    return { asset_id: params.id, status: "taken_down_by_author" };
  }),
]);

/** By their ids. */
export const takenBackIn = (cloud: Cloud): ReadonlySet<string> => new Set(cloud.state.takenBack);

const report = record({ state: text(40) });
const picture = (svg: string) => ({ status: 200, headers: { "content-type": "image/svg+xml" }, bytes: svg });

/** Pictures of the store's apps, and what devices tell of their orders. */
export const storePages = pages([
  routesOf<Cloud>()("GET", "/sim/store/:slug/:picture", noBody, ({ params }) => {
    const app = CATALOGUE.find(({ slug, scene }) => slug === params.slug && scene);
    if (!app) return { status: 404 };
    return picture(params.picture === "banner.svg" ? bannerOf(app) : coverOf(app));
  }),
  routesOf<Cloud>()("POST", "/sim/store/report", report, ({ headers, body }, cloud) => {
    const { running, orders } = storeOf(cloud);
    const known = orders.get(headers.authorization?.replace("Bearer ", "") ?? "");
    if (!known) return { status: 403 };
    const key = `${known.sn} ${known.asset}`;
    if (body.state === "running") running.add(key);
    else running.delete(key);
    return { status: 200, json: {} };
  }),
]);
