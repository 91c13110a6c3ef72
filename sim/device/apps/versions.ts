import { createHash, randomUUID } from "node:crypto";
import type { Device } from "../device.ts";
import { appsOf, type SimulatedApp } from "./apps.ts";
import { diffLines } from "./line-diff.ts";
import { rememberedFor } from "../remembered.ts";

type Files = ReadonlyMap<string, string>;

export type AppVersion = {
  commit: string;
  version_id: string;
  version_number: number;
  published_at: string;
  note: string;
  files: Files;
  /** False when only its source is left. */
  isBuilt: boolean;
};

/** An earlier version that is built again. */
export type Restore = {
  restore_id: string;
  app_name: string;
  target_commit: string;
  target_version_id: string;
  state: string;
  build_state: string;
  queue_position: number;
  mem_available_bytes: number;
  mem_need_bytes: number;
  attempt: number;
  max_attempts: number;
  failure_kind: string;
  log: string;
  diagnostic: string;
  restored_version_id: string;
  restored_commit: string;
  revision: number;
  cleanup_failed: boolean;
  finished_at: string;
};

type Versions = {
  /** The newest first. */
  list: AppVersion[];
  revision: number;
  restore: Restore | undefined;
  /** What ran one after the other, by its version number. */
  ran: number[];
  /** What goes wrong when a version is built again: one of the device's words. */
  fault: string;
};

/** So many programs are kept. */
const MOST_BUILT = 3;
const MANY = 5000;

const commitOf = (id: string) => createHash("sha1").update(id).digest("hex");
export const hashOf = (text: string): string => createHash("sha256").update(text).digest("hex");

const spec = (app: SimulatedApp, number: number) =>
  `name: ${app.name}\ntitle: ${app.display_name}\nversion: ${number}\nport: 8080\n`;

const BARS = 'const share = now / last;\nbar.className = "bar";\nbar.style.width = `${share * 100}%`;\n';
const TOTALS = "-- without what comes every month\nselect sum(amount) from bills\nwhere month = :month;\n";

type Made = [number: number, hoursAgo: number, note: string, change: Record<string, string | undefined>];

/** The budget has a longer past than the others. */
const budget: Made[] = [
  [9, 15 * 24, "The first bars", { "src/bars.js": BARS, "src/style.css": ".bar { height: 8px; }\n" }],
  [12, 3 * 24, "Totals of the month", { "src/totals.sql": TOTALS }],
  [
    13,
    0.6,
    "Last year beside this one",
    { "src/totals.sql": TOTALS.replace(/^--.*\n/, "++rows;\n"), "src/last-year.js": "export const last = 2025;\n" },
  ],
  [
    14,
    0.3,
    "What is well above last year is orange",
    {
      "src/bars.js": BARS.replace(
        'bar.className = "bar";',
        'const over = share > 1.15;\nbar.className = over ? "bar over" : "bar";',
      ),
      "src/style.css": ".bar { height: 8px; }\n.over {\n  background: orange;\n}\n",
      "src/last-year.js": undefined,
    },
  ],
];
const plain: Made[] = [
  [1, 20 * 24, "", { "src/index.html": "<h1>Hello</h1>\n", "src/style.css": "h1 { margin: 0; }\n" }],
  [2, 2 * 24, "A larger title", { "src/style.css": "h1 { margin: 0; font-size: 2rem; }\n" }],
];
const stations = (): Made => [
  3,
  24,
  "A file for each station",
  Object.fromEntries(
    Array.from({ length: MANY }, (_, at) => [`src/stations/station-${String(at + 1).padStart(4, "0")}.json`, "{}\n"]),
  ),
];

function changed(files: Files, change: Record<string, string | undefined>): Files {
  const next = new Map(files);
  for (const [path, text] of Object.entries(change))
    if (text === undefined) next.delete(path);
    else next.set(path, text);
  return next;
}

const kept = rememberedFor("versions of apps", () => new Map<string, Versions>(), {
  wake: (known, { world }) => {
    const finished_at = new Date(world.now()).toISOString();
    for (const { restore } of known.values())
      if (restore && !restore.finished_at) Object.assign(restore, { state: "interrupted", finished_at });
  },
});

/** What was published of an app, made when somebody first asks. */
export function versionsOf(device: Device, app: SimulatedApp): Versions {
  const key = `${app.name} ${app.created_at}`;
  let versions = kept(device).get(key);
  if (!versions) {
    versions = { list: [], revision: 1, restore: undefined, ran: [], fault: "" };
    kept(device).set(key, versions);
    const past = app.name === "household-budget" ? budget : app.name === "weather-log" ? [...plain, stations()] : plain;
    const isNew = Date.parse(app.created_at) > device.world.now() - 3_600_000;
    for (const [number, hoursAgo, note, change] of isNew ? plain.slice(0, 1) : past) {
      const version_id = `${app.name}-${number}`;
      const files = changed(versions.list[0]?.files ?? new Map(), { ...change, "spec.yaml": spec(app, number) });
      versions.list.unshift({
        commit: commitOf(version_id),
        version_id,
        version_number: number,
        published_at: new Date(device.world.now() - (isNew ? 0 : hoursAgo * 3_600_000)).toISOString(),
        note,
        files,
        isBuilt: true,
      });
    }
    // The app knows its version by the name that the list gave it.
    versions.list[0]!.version_id = app.current_version_id;
    prune(versions, app);
  }
  // It may have been exchanged as a whole, as by the store.
  if (!versions.list.some(({ version_id }) => version_id === app.current_version_id))
    add(device, app, versions, app.current_version_id, {}, "Update from the store");
  return versions;
}

function prune({ list }: Versions, app: SimulatedApp): void {
  for (const [at, version] of list.entries())
    if (at >= MOST_BUILT && version.version_id !== app.current_version_id) version.isBuilt = false;
}

function add(
  device: Device,
  app: SimulatedApp,
  versions: Versions,
  version_id: string,
  change: Record<string, string | undefined> | Files,
  note: string,
): AppVersion {
  const { list } = versions;
  const number = Math.max(0, ...list.map(({ version_number }) => version_number)) + 1;
  const running = list.find((one) => one.version_id === app.current_version_id) ?? list[0];
  const files = change instanceof Map ? change : changed(running?.files ?? new Map(), change as Record<string, string>);
  const version: AppVersion = {
    commit: commitOf(version_id),
    version_id,
    version_number: number,
    published_at: new Date(device.world.now()).toISOString(),
    note,
    files: new Map(files).set("spec.yaml", spec(app, number)),
    isBuilt: true,
  };
  list.unshift(version);
  app.current_version_id = version_id;
  versions.revision++;
  versions.ran.push(number);
  prune(versions, app);
  return version;
}

/** An agent has changed the app, and it runs in its new form. */
export const publish = (
  device: Device,
  app: SimulatedApp,
  change: Record<string, string | undefined>,
  note: string,
): AppVersion => add(device, app, versionsOf(device, app), randomUUID(), change, note);

export const currentVersion = (device: Device, app: SimulatedApp): AppVersion =>
  versionsOf(device, app).list.find(({ version_id }) => version_id === app.current_version_id)!;

/** The one that stood before another. */
export const versionBefore = ({ list }: Versions, version: AppVersion): AppVersion | undefined =>
  list[list.indexOf(version) + 1];

/** Lets the app run in an earlier version. Answers why not, or whether there was anything to do. */
export function rollback(
  device: Device,
  app: SimulatedApp,
  target: string,
  revision: number,
): "refused" | "done" | "already" {
  const versions = versionsOf(device, app);
  if (app.current_version_id === target) return "already";
  const version = versions.list.find(({ version_id }) => version_id === target);
  if (!version?.isBuilt || versions.revision !== revision) return "refused";
  app.current_version_id = target;
  versions.revision++;
  versions.ran.push(version.version_number);
  return "done";
}

const MIB = 1024 * 1024;
const STEP_MS = 2500;
const steps: Partial<Restore>[] = [
  { state: "queued", queue_position: 1 },
  { state: "preparing", queue_position: 0 },
  { state: "building", build_state: "waiting_memory", mem_available_bytes: 310 * MIB, mem_need_bytes: 512 * MIB },
  { build_state: "compiling", attempt: 1, max_attempts: 3 },
  { build_state: "compiling", attempt: 2 },
  { state: "publishing" },
];

/** Builds a version again of which only the source is left. Undefined when something else runs or nothing fits. */
export function beginRestore(
  device: Device,
  app: SimulatedApp,
  commit: string,
  revision: number,
): Restore | "busy" | "stale" | "missing" {
  const versions = versionsOf(device, app);
  if (versions.restore && !versions.restore.finished_at) return "busy";
  const target = versions.list.find((one) => one.commit === commit);
  if (!target) return "missing";
  if (versions.revision !== revision) return "stale";
  const restore: Restore = {
    restore_id: randomUUID(),
    app_name: app.name,
    target_commit: commit,
    target_version_id: target.version_id,
    state: "queued",
    build_state: "",
    queue_position: 0,
    mem_available_bytes: 0,
    mem_need_bytes: 0,
    attempt: 0,
    max_attempts: 0,
    failure_kind: "",
    log: "",
    diagnostic: "",
    restored_version_id: "",
    restored_commit: "",
    revision,
    cleanup_failed: false,
    finished_at: "",
  };
  versions.restore = restore;
  void build(device, app, target, restore);
  return restore;
}

async function build(device: Device, app: SimulatedApp, target: AppVersion, restore: Restore): Promise<void> {
  const { world, pace } = device;
  for (const step of steps) {
    Object.assign(restore, step);
    restore.log += `${step.build_state ?? step.state}\n`;
    if (pace === 0) await world.holds.hold(`building ${app.name}`);
    else await new Promise<void>((done) => void world.at(world.now() + STEP_MS, () => done()));
  }
  const versions = versionsOf(device, app);
  const finished_at = new Date(world.now()).toISOString();
  const failure_kind = appsOf(device).list.includes(app) ? versions.fault : "app_gone";
  if (failure_kind) {
    Object.assign(restore, { state: "failed", failure_kind, diagnostic: `${failure_kind} at step 5`, finished_at });
    return;
  }
  const made = add(device, app, versions, randomUUID(), target.files, `Version ${target.version_number} again`);
  Object.assign(restore, {
    state: "succeeded",
    restored_version_id: made.version_id,
    restored_commit: made.commit,
    finished_at,
  });
  device.onChange();
}

export function changesOf(version: AppVersion, base: AppVersion) {
  const changes: { path: string; kind: string; size: number; additions: number; deletions: number }[] = [];
  for (const path of new Set([...version.files.keys(), ...base.files.keys()])) {
    const [before, after] = [base.files.get(path), version.files.get(path)];
    if (before === after) continue;
    const lines = diffLines(before ?? "", after ?? "");
    changes.push({
      path,
      kind: before === undefined ? "added" : after === undefined ? "removed" : "modified",
      size: (after ?? before ?? "").length,
      additions: lines.filter(({ sign }) => sign === "+").length,
      deletions: lines.filter(({ sign }) => sign === "-").length,
    });
  }
  return changes;
}
