import { randomUUID } from "node:crypto";
import type { Device } from "../device.ts";
import { findApp } from "./apps.ts";
import { rememberedFor } from "../remembered.ts";

type Job = {
  id: string;
  app: string;
  stage: string;
  intent: string;
  version: string;
  uploaded_bytes: number;
  total_bytes: number;
  error?: object;
};
type Item = Record<string, unknown> & {
  app: string;
  status: string;
  submission_id: string;
  asset_id: string;
  job?: Job;
};

const item = (app: string, status: string, more: object = {}): Item => ({
  app,
  status,
  submission_id: `sub-${app}-${status}`,
  asset_id: `own-${app}`,
  version: "1.0",
  intent: "new_app",
  created_by_me: true,
  live: false,
  listed: false,
  reason: {},
  ...more,
});

/** One app for each way in which a submission can stand. */
const seeds = (): Item[] => [
  item("household-budget", "published", { live: true, listed: true, current_release_id: "own-rel-1" }),
  item("notes", "reviewing"),
  item("garden-clock", "rejected", { reason: { text: "The name is taken by a brand.", suggested_action: "resubmit" } }),
  item("power-meter", "taken_down_by_system", {
    reason: { text: "It stopped working.", suggested_action: "contact_support" },
  }),
  item("birthdays", "cancelled"),
  item("weather-log", "upload_failed", {
    last_error: { stage: "uploading", code: "upload_failed", details: {} },
  }),
];

export const submissionsOf = rememberedFor("submissions", () => ({ items: seeds() }), {
  wake: ({ items }) => {
    for (const one of items)
      if (one.job && isUnderWay(one.job)) {
        one.job.stage = "failed";
        Object.assign(one, {
          status: "upload_failed",
          last_error: { stage: "uploading", code: "upload_failed", details: {} },
        });
      }
  },
});
const isUnderWay = ({ stage }: Job) => !["done", "failed"].includes(stage);

export function submissionItems(device: Device): Item[] {
  const taken = device.cloud.takenBack?.() ?? new Set();
  const { items } = submissionsOf(device);
  for (const one of items) {
    if (taken.has(one.submission_id)) one.status = "cancelled";
    if (taken.has(one.asset_id)) Object.assign(one, { status: "taken_down_by_author", live: false, listed: false });
  }
  return items.filter(({ app }) => findApp(device, app));
}

export const publishedApps = (device: Device): Record<string, string> =>
  Object.fromEntries(submissionItems(device).flatMap((one) => (one["listed"] ? [[one.asset_id, one.app]] : [])));

/** What the device finds when it looks at an app. */
export function checkSubmission(device: Device, name: string) {
  const app = findApp(device, name);
  if (!app) return undefined;
  const known = submissionItems(device).find((one) => one.app === name);
  const blockers = [
    ...(app.effective_state === "broken" ? [{ code: "program_missing", message: "no entry point" }] : []),
    ...(app.maintenance ? [{ code: "app_updating", message: "" }] : []),
    ...(app.owner === "store" ? [{ code: "source_store", message: "" }] : []),
    ...(known?.status === "reviewing" ? [{ code: "submission_pending_review", message: "" }] : []),
  ];
  const secrets =
    name === "pantry"
      ? [
          { code: "suspected_secret", message: "key", path: "config.json", line: 12, kind: "openai_key" },
          { code: "suspected_secret", message: "literal", path: "sync/notion.js", line: 3, kind: "credential_literal" },
        ]
      : [];
  const isListed = known?.["listed"] === true;
  return {
    app: name,
    display_name: app.display_name,
    description: app.description,
    source: app.owner === "store" ? "store" : "generated",
    created_by_me: true,
    can_submit: blockers.length === 0,
    intent: isListed ? "new_version" : "new_app",
    next_version: isListed ? "1.1" : "1.0",
    ...(isListed && { live_version: "1.0" }),
    cover_required: false,
    blockers,
    warnings: secrets,
    package: { raw_bytes: 2_400_000, package_bytes: 810_000, limit_bytes: 50_000_000, file_count: 34, signed: true },
    includes: [],
  };
}

const STAGES = ["packing", "creating", "uploading", "uploading", "confirming", "submitting"];

/** The device packs, uploads and hands in, whoever looks. */
export function submitApp(device: Device, name: string, intent: string): Job | "running" {
  const { items } = submissionsOf(device);
  const before = items.find((one) => one.app === name);
  if (before?.job && isUnderWay(before.job)) return "running";
  const job: Job = {
    id: randomUUID(),
    app: name,
    stage: "packing",
    intent,
    version: intent === "new_version" ? "1.1" : "1.0",
    uploaded_bytes: 0,
    total_bytes: 810_000,
  };
  const one = before ?? item(name, "upload_pending");
  Object.assign(one, { job, submission_id: `sub-${job.id}`, version: job.version });
  if (!before) items.push(one);
  void play(device, one, job);
  return job;
}

async function play(device: Device, one: Item, job: Job): Promise<void> {
  for (const [at, stage] of STAGES.entries()) {
    job.stage = stage;
    if (stage === "uploading") job.uploaded_bytes = Math.floor((job.total_bytes * at) / 4);
    if (device.pace > 0)
      await new Promise<void>((done) => void device.world.at(device.world.now() + 1500, () => done()));
  }
  if (device.pace === 0) await device.world.holds.hold(`submitting ${job.app}`);
  job.stage = "done";
  Object.assign(one, { status: "reviewing", submitted_at: new Date(device.world.now()).toISOString() });
  device.onChange();
}
