import { randomUUID } from "node:crypto";
import type { Device } from "../device.ts";
import { appsOf, findApp, newApp } from "./apps.ts";
import { rememberedFor } from "../remembered.ts";

type Installed = { asset_id: string; release_id: string; slug: string; version: string; customized: boolean };
type Attempt = {
  attempt_id: string;
  asset_id: string;
  release_id: string;
  slug: string;
  operation: "install" | "update";
  status: "pending" | "running" | "succeeded" | "failed";
  stage: "queued" | "downloading" | "verifying" | "importing" | "starting" | "done";
  bytes_done: number;
  bytes_total: number;
  started_at: string;
  updated_at: string;
  error_code: string;
  error_message: string;
};

/** An order that the cloud has signed, as far as the device needs it. */
export type StoreOrder = {
  method: "store.qapp.install" | "store.qapp.update";
  attempt_id: string;
  asset: { id: string; display_name: string; slug: string; icon_emoji?: string; icon_image?: string };
  release: { id: string; version: string };
  artifact: { size_bytes?: number };
  target: Record<string, unknown>;
  callback: { url: string; token: string };
};

/** The store's apps on a device: those that it has, and what it does about others. */
export const deviceStoreOf = rememberedFor("store", firstStore, {
  forgets: ["fault"],
  wake: ({ attempts }) => {
    for (const attempt of attempts)
      if (attempt.status === "running") Object.assign(attempt, { status: "failed", error_code: "interrupted" });
  },
});

function firstStore() {
  return {
    installed: [
      {
        asset_id: "qapp-herb-garden",
        release_id: "rel-herb-garden-2.0",
        slug: "herb-garden",
        version: "2.0",
        customized: false,
      },
      {
        asset_id: "qapp-chore-wheel",
        release_id: "rel-chore-wheel-1.0",
        slug: "chore-wheel",
        version: "1.0",
        customized: true,
      },
      {
        asset_id: "qapp-kitchen-radio",
        release_id: "rel-kitchen-radio-1.0",
        slug: "kitchen-radio",
        version: "1.0",
        customized: false,
      },
    ] as Installed[],
    attempts: [] as Attempt[],
    /** What goes wrong with the next one. */
    fault: "",
  };
}

const DOWNLOAD_STEPS = 12;
const STEP_MS = 400;

/** Takes an order. One that came before isn't carried out again. */
export function takeOrder(device: Device, order: StoreOrder): void {
  const store = deviceStoreOf(device);
  if (store.attempts.some(({ attempt_id }) => attempt_id === order.attempt_id)) return;
  const now = () => new Date(device.world.now()).toISOString();
  const attempt: Attempt = {
    attempt_id: order.attempt_id,
    asset_id: order.asset.id,
    release_id: order.release.id,
    slug: order.asset.slug,
    operation: order.method === "store.qapp.update" ? "update" : "install",
    status: "running",
    stage: "downloading",
    bytes_done: 0,
    bytes_total: order.artifact.size_bytes ?? 10_000_000,
    started_at: now(),
    updated_at: now(),
    error_code: "",
    error_message: "",
  };
  store.attempts.unshift(attempt);
  const refused = whyNot(device, order);
  void carryOut(device, order, attempt, refused, now);
}

/** An update that the device doesn't make. */
function whyNot(device: Device, { method, asset, target }: StoreOrder): string {
  const store = deviceStoreOf(device);
  const { fault } = store;
  store.fault = "";
  if (fault || method !== "store.qapp.update") return fault;
  const now = store.installed.find(({ asset_id }) => asset_id === asset.id);
  if (!now || now.release_id !== target["from_release_id"]) return "release_changed";
  return now.customized && target["confirm_customized"] !== true ? "customized" : "";
}

async function tellCloud({ callback }: StoreOrder, state: string): Promise<void> {
  const headers = { authorization: `Bearer ${callback.token}`, "content-type": "application/json" };
  await fetch(callback.url, { method: "POST", headers, body: JSON.stringify({ state }) }).catch(() => {});
}

async function carryOut(device: Device, order: StoreOrder, attempt: Attempt, refused: string, now: () => string) {
  const change = (changes: Partial<Attempt>) => Object.assign(attempt, changes, { updated_at: now() });
  const step = () => new Promise<void>((done) => void device.world.at(device.world.now() + STEP_MS, () => done()));
  await tellCloud(order, "running");
  // Without times a test says when it goes on.
  if (device.pace === 0) {
    change({ bytes_done: Math.ceil(attempt.bytes_total * 0.62) });
    await device.world.holds.hold(`store ${order.asset.slug}`);
  } else {
    for (let part = 1; part <= DOWNLOAD_STEPS; part++) {
      await step();
      change({ bytes_done: Math.floor((attempt.bytes_total * part) / DOWNLOAD_STEPS) });
    }
    for (const stage of ["verifying", "importing", "starting"] as const) {
      change({ stage });
      await step();
    }
  }
  if (refused) change({ status: "failed", error_code: refused, error_message: `internal: ${refused} at step 3` });
  else {
    keep(device, order);
    change({ status: "succeeded", stage: "done", bytes_done: attempt.bytes_total });
  }
  device.onChange();
  await tellCloud(order, attempt.status);
}

function keep(device: Device, { asset, release }: StoreOrder): void {
  const store = deviceStoreOf(device);
  const known = store.installed.find(({ asset_id }) => asset_id === asset.id);
  if (known) {
    Object.assign(known, { release_id: release.id, version: release.version, customized: false });
    const app = findApp(device, known.slug);
    if (app) Object.assign(app, { current_version_id: randomUUID(), maintenance: false });
    return;
  }
  let { slug } = asset;
  for (let next = 2; findApp(device, slug); next++) slug = `${asset.slug}-${next}`;
  store.installed.push({
    asset_id: asset.id,
    release_id: release.id,
    slug,
    version: release.version,
    customized: false,
  });
  appsOf(device).list.unshift(
    newApp(device, slug, {
      display_name: asset.display_name,
      icon_emoji: asset.icon_emoji ?? "",
      icon_image: asset.icon_image ?? "",
      owner: "store",
    }),
  );
}

/** An app that has left the device is no installed one any more. */
export const installedFromStore = (device: Device): Installed[] =>
  deviceStoreOf(device).installed.filter(({ slug }) => findApp(device, slug));
