import { createHash } from "node:crypto";
import { mkdir, readdir, readFile } from "node:fs/promises";
import { join, posix } from "node:path";
import { count, filledText, flag, list, oneOf, optional, or, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { entryOf, realPath } from "../files/folder.ts";
import { ok, refusal } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

type Run = {
  import_id: string;
  source_id: string;
  status: string;
  planned_count: number;
  planned_bytes: number;
  created_at: number;
  finished_at: number;
  outcomes: Map<string, { outcome: "done" | "failed" | "skipped"; size: number }>;
};
type Source = {
  source_id: string;
  device_key: string;
  agent: string;
  device_name: string;
  target_path: string;
  agent_folder: string;
  created_at: number;
  updated_at: number;
  /** Which building of its folder this is. */
  built: number;
  /** What was reported as done, by its name below the agent's folder. */
  files: Map<string, { size: number; mtime: number }>;
};

const ROOT = "/data/context";
const MOST_FILES = 100_000;
const PATH = "/api/v1/context-import";
/** An import that was under way when the device stopped still is: its client goes on with it, or ends it. */
const keptOf = rememberedFor("imported sessions", () => ({
  sources: new Map<string, Source>(),
  runs: new Map<string, Run>(),
}));

const seconds = () => Math.floor(Date.now() / 1000);
const refuse = (code: number, msg: string) => refusal(code === 83_002 || code === 83_005 ? 404 : 400, msg, { code });
const noSource = refuse(83_002, "no such source");
const noRun = refuse(83_005, "no such import");
const isRel = (rel: string) => !/[\0\\]/.test(rel) && !rel.split("/").some((part) => ["", ".", ".."].includes(part));

const dirOf = ({ target_path, agent_folder }: Source) => posix.join(target_path, agent_folder);
const leaseOf = ({ source_id, built }: Source) => `${source_id}:${built}`;
const isThere = async ({ files }: Device, source: Source) =>
  files.root === undefined || (await entryOf(files, dirOf(source)))?.is_dir === true;

async function build({ files }: Device, source: Source): Promise<void> {
  source.built++;
  const real = realPath(files, dirOf(source));
  if (real !== undefined) await mkdir(real, { recursive: true });
}

function toldRun({ outcomes, ...run }: Run) {
  const all = [...outcomes.values()];
  const countOf = (wanted: string) => all.filter(({ outcome }) => outcome === wanted).length;
  return {
    ...run,
    done_count: countOf("done"),
    done_bytes: all.reduce((sum, { outcome, size }) => sum + (outcome === "done" ? size : 0), 0),
    failed_count: countOf("failed"),
    skipped_count: countOf("skipped"),
  };
}

async function toldSource(device: Device, source: Source) {
  const { files: _, built: __, ...told } = source;
  const last = [...keptOf(device).runs.values()].findLast(({ source_id }) => source_id === source.source_id);
  return {
    ...told,
    agent_dir: dirOf(source),
    status: (await isThere(device, source)) ? "ok" : "missing",
    last_status: last?.status ?? "",
    last_import_at: last?.finished_at ?? (source.built ? 0 : source.updated_at),
    last_run: last ? toldRun(last) : null,
    location_lease: leaseOf(source),
  };
}

const compared = record({ rel: text(2048), size: count, mtime: count, sha256: optional(text(64)) });

async function compare(device: Device, source: Source, { rel, size, mtime, sha256 }: ReturnType<typeof compared> & {}) {
  const known = source.files.get(rel);
  if (known) return known.size === size && known.mtime === mtime ? "unchanged" : "changed";
  const path = posix.join(dirOf(source), rel);
  const there = await entryOf(device.files, path);
  if (!there) return "new";
  const content = sha256 ? await readFile(realPath(device.files, path) ?? "") : "";
  if (!sha256 || createHash("sha256").update(content).digest("hex") !== sha256) return "conflict";
  source.files.set(rel, { size, mtime });
  return "unchanged";
}

/** What lies on the device at first came from other computers, whose folders are named after the agents' ids. */
async function seededSources(device: Device): Promise<Source[]> {
  const root = realPath(device.files, ROOT);
  const found: Source[] = [];
  const born = Math.floor(device.born / 1000);
  const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);
  for (const name of root ? await namesIn(root) : []) {
    // On some computers "Codex" is there by this name, too, and that one is an import of our own.
    const agents = await namesIn(join(root!, name));
    for (const agent of ["codex", "claude_code"])
      if (agents.includes(agent))
        found.push({
          source_id: `${name}/${agent}`,
          device_key: name,
          agent,
          device_name: name,
          target_path: posix.join(ROOT, name),
          agent_folder: agent,
          created_at: born - 86_400 * 40,
          updated_at: born - 86_400 * 3,
          built: 0,
          files: new Map(),
        });
  }
  return found;
}

/** Keeps what computers import of their agents' sessions. */
export const contextImportEndpoints: Endpoint[] = [
  endpoint("GET", `${PATH}/sources`, noBody, async (_, device) => {
    const all = [...keptOf(device).sources.values(), ...(await seededSources(device))];
    const sources = await Promise.all(all.map((source) => toldSource(device, source)));
    return ok({ root: ROOT, sources });
  }),
  endpoint(
    "POST",
    `${PATH}/sources`,
    record({
      source_id: filledText(256),
      device_key: text(256),
      agent: oneOf("codex", "claude_code"),
      device_name: text(256),
      folder_name: filledText(255),
      recreate: or(flag, false),
    }),
    async ({ body: { folder_name, recreate, ...wanted } }, device) => {
      const { sources } = keptOf(device);
      const known = sources.get(wanted.source_id);
      const source = known ?? {
        ...wanted,
        target_path: posix.join(ROOT, folder_name.replaceAll("/", "_")),
        agent_folder: wanted.agent === "codex" ? "Codex" : "Claude Code",
        created_at: seconds(),
        updated_at: seconds(),
        built: 0,
        files: new Map(),
      };
      sources.set(source.source_id, source);
      // A folder that is made anew is empty.
      if (recreate) source.files.clear();
      if (!known || recreate) await build(device, source);
      return ok({ source: await toldSource(device, source), created: !known });
    },
  ),
  endpoint("POST", `${PATH}/sources/:id/resolve`, noBody, async ({ params }, device) => {
    const source = keptOf(device).sources.get(params.id);
    return source ? ok(await toldSource(device, source)) : noSource;
  }),
  endpoint(
    "POST",
    `${PATH}/sources/:id/compare`,
    record({ entries: list(compared, MOST_FILES + 1) }),
    async ({ params, body: { entries } }, device) => {
      const source = keptOf(device).sources.get(params.id);
      if (!source) return noSource;
      if (entries.length > MOST_FILES) return refuse(83_007, "too many files");
      if (!entries.every(({ rel }) => isRel(rel))) return refuse(83_008, "bad name");
      const stats = { new: 0, changed: 0, unchanged: 0, conflict: 0 };
      const results = [];
      for (const entry of entries) {
        const action = await compare(device, source, entry);
        stats[action]++;
        results.push({ rel: entry.rel, action });
      }
      return ok({ results, stats });
    },
  ),
  endpoint(
    "POST",
    `${PATH}/sources/:id/imports`,
    record({
      import_id: filledText(256),
      planned_count: count,
      planned_bytes: count,
      location_lease: optional(text(512)),
    }),
    async ({ params, body: { location_lease, ...planned } }, device) => {
      const { sources, runs } = keptOf(device);
      const source = sources.get(params.id);
      if (!source) return noSource;
      const known = runs.get(planned.import_id);
      if (known?.status === "running") return ok({ import: toldRun(known), created: false });
      if (known || (location_lease !== undefined && location_lease !== leaseOf(source)))
        return refuse(83_006, "the import is over");
      if (!(await isThere(device, source))) return refuse(83_003, "the folder is gone");
      if ([...runs.values()].some(({ source_id, status }) => source_id === params.id && status === "running"))
        return refuse(83_009, "another import is running");
      const times = { created_at: seconds(), finished_at: 0 };
      const run: Run = { ...planned, source_id: params.id, status: "running", ...times, outcomes: new Map() };
      runs.set(run.import_id, run);
      return ok({ import: toldRun(run), created: true });
    },
  ),
  endpoint("GET", `${PATH}/sources/:id/imports`, noBody, ({ params, query }, device) => {
    const { sources, runs } = keptOf(device);
    const own = [...runs.values()].filter(({ source_id }) => source_id === params.id).toReversed();
    const most = Number(query.get("limit") ?? 20);
    return sources.has(params.id) ? ok({ imports: own.slice(0, most).map(toldRun) }) : noSource;
  }),
  endpoint(
    "POST",
    `${PATH}/imports/:id/files`,
    record({
      done: list(compared, MOST_FILES),
      failed: list(record({ rel: text(2048) }), MOST_FILES),
      skipped: list(text(2048), MOST_FILES),
    }),
    ({ params, body: { done, failed, skipped } }, device) => {
      const { sources, runs } = keptOf(device);
      const run = runs.get(params.id);
      if (!run) return noRun;
      if (run.status !== "running") return refuse(83_006, "the import is over");
      const files = sources.get(run.source_id)?.files;
      for (const { rel, size, mtime } of done) {
        run.outcomes.set(rel, { outcome: "done", size });
        files?.set(rel, { size, mtime });
      }
      for (const { rel } of failed) run.outcomes.set(rel, { outcome: "failed", size: 0 });
      for (const rel of skipped) run.outcomes.set(rel, { outcome: "skipped", size: 0 });
      return ok(toldRun(run));
    },
  ),
  endpoint("POST", `${PATH}/imports/:id/finish`, record({ status: filledText(32) }), ({ params, body }, device) => {
    const run = keptOf(device).runs.get(params.id);
    if (!run) return noRun;
    const isOpen = run.status === "running" || (run.status === "partial" && body.status === "cancelled");
    if (isOpen) Object.assign(run, { status: body.status, finished_at: seconds() });
    return run.status === body.status ? ok({ import: toldRun(run) }) : refuse(83_006, "the import is over");
  }),
  endpoint("DELETE", `${PATH}/sources/:id`, noBody, ({ params }, device) => {
    const { sources, runs } = keptOf(device);
    const source = sources.get(params.id);
    if (!source) return noSource;
    const own = [...runs.values()].filter(({ source_id }) => source_id === params.id);
    if (own.some(({ status }) => status === "running")) return refuse(83_009, "an import is running");
    sources.delete(params.id);
    for (const { import_id } of own) runs.delete(import_id);
    const { source_id, target_path, agent_folder, files } = source;
    const gone = { runs_removed: own.length, recorded_files_removed: files.size };
    return ok({ source_id, target_path, agent_folder, agent_dir: dirOf(source), ...gone });
  }),
];
