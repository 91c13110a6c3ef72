import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { filledText, flag, oneOf, optional, or, record, text, anything, wholeList } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { fileReply, typeOf } from "../files/media.ts";
import { type Snapshot, snapshotsOf, sumBelow } from "../files/snapshots.ts";
import { ok, refusal } from "../replies.ts";
import { eventStream } from "../streamed.ts";

const BASE = "/api/v1/file/snapshot";
const ONE = `${BASE}/snapshots/:id` as const;
const noSnapshot = refusal(404, "snapshot not found", { code: 60_001, type: "not_found" });
const busy = refusal(409, "another snapshot operation is running", { code: 62_042, type: "busy" });
/** Below it the user is warned. */
const LITTLE_ROOM = 5e9;

const find = async (device: Device, id: string): Promise<Snapshot | undefined> =>
  (await snapshotsOf(device).all()).find((one) => one.id === id);
const shown = ({ path: _path, tree: _tree, ...snapshot }: Snapshot) => snapshot;

/** A page goes on behind the last snapshot of the one before, whatever has come or gone meanwhile. */
function placeAfter(all: readonly Snapshot[], cursor: string | null): number {
  if (!cursor) return 0;
  const [takenAt, id] = cursor.split(" ");
  const at = all.findIndex((one) => one.id === id);
  if (at >= 0) return at + 1;
  const next = all.findIndex((one) => one.taken_at < Number(takenAt));
  return next < 0 ? all.length : next;
}
const isBusy = (device: Device) => [...snapshotsOf(device).tasks.values()].some(({ status }) => status === "running");

export const snapshotEndpoints: Endpoint[] = [
  endpoint("GET", `${BASE}/config`, noBody, (_, device) => {
    const { enabled, mode, payload } = snapshotsOf(device).state;
    return ok({ enabled, schedule_mode: mode, schedule_payload: payload });
  }),
  endpoint("GET", `${BASE}/usage`, noBody, async (_, device) => {
    const free = Math.min(device.room, 1e12);
    const used = (await snapshotsOf(device).all()).reduce((sum, { size }) => sum + size, 0);
    const warning_level = free < LITTLE_ROOM / 5 ? "critical" : free < LITTLE_ROOM ? "warning" : "none";
    return ok({ warning_level, free_bytes: free, used_bytes: used });
  }),
  endpoint("GET", `${BASE}/targets`, noBody, async (_, device) => {
    const snapshots = snapshotsOf(device);
    const all = await snapshots.all();
    const targets = (await snapshots.targets()).map((target) => {
      const own = all.filter(({ target_id }) => target_id === target.id);
      const enabled = snapshots.state.enabled && !snapshots.state.off.includes(target.id);
      return { ...target, enabled, snapshot_count: own.length, latest_at: own[0]?.taken_at ?? 0 };
    });
    return ok({ targets });
  }),
  endpoint("PATCH", `${BASE}/targets/:id`, record({ enabled: flag }), async ({ params, body }, device) => {
    const snapshots = snapshotsOf(device);
    const { state } = snapshots;
    if (!(await snapshots.targets()).some(({ id }) => id === params.id)) return noSnapshot;
    state.off = [...state.off.filter((id) => id !== params.id), ...(body.enabled ? [] : [params.id])];
    if (body.enabled) state.enabled = true;
    snapshots.save();
    return ok({ id: params.id, enabled: body.enabled });
  }),
  endpoint(
    "PUT",
    `${BASE}/protection`,
    record({ enabled: flag, cascade_targets: or(flag, false) }),
    ({ body }, device) => {
      const snapshots = snapshotsOf(device);
      snapshots.state.enabled = body.enabled;
      if (body.enabled && body.cascade_targets) snapshots.state.off = [];
      snapshots.save();
      return ok();
    },
  ),
  endpoint(
    "PUT",
    `${BASE}/schedule`,
    record({ mode: oneOf("daily", "weekly", "monthly"), payload: anything }),
    ({ body }, device) => {
      const snapshots = snapshotsOf(device);
      Object.assign(snapshots.state, { mode: body.mode, payload: JSON.stringify(body.payload) });
      snapshots.save();
      return ok();
    },
  ),
  endpoint("GET", `${BASE}/tasks/:id`, noBody, ({ params }, device) => {
    const task = snapshotsOf(device).tasks.get(params.id);
    return task ? ok(task) : noSnapshot;
  }),
  endpoint("GET", `${BASE}/snapshots`, noBody, async ({ query }, device) => {
    const target = query.get("target_id");
    const all = (await snapshotsOf(device).all()).filter(({ target_id }) => !target || target_id === target);
    const start = placeAfter(all, query.get("cursor"));
    const end = start + (Number(query.get("limit")) || 50);
    const last = all[end - 1];
    const next_cursor = last && end < all.length ? `${last.taken_at} ${last.id}` : null;
    return ok({ items: all.slice(start, end).map(shown), next_cursor, total: all.length });
  }),
  endpoint("POST", `${BASE}/snapshots`, record({ target_id: filledText(64) }), async ({ body }, device) => {
    const snapshots = snapshotsOf(device);
    const target = (await snapshots.targets()).find(({ id, detached }) => id === body.target_id && !detached);
    if (!target) return noSnapshot;
    if (isBusy(device)) return busy;
    const snapshot_id = randomUUID();
    return ok({ snapshot_id, task_id: snapshots.begin(() => snapshots.take(snapshot_id, target, "manual")) });
  }),
  endpoint("POST", `${BASE}/snapshots/bulk-delete`, record({ ids: wholeList(filledText(64)) }), ({ body }, device) => {
    const snapshots = snapshotsOf(device);
    return isBusy(device) ? busy : ok({ task_id: snapshots.begin(() => snapshots.delete(body.ids)) });
  }),
  endpoint("DELETE", ONE, noBody, async ({ params }, device) => {
    if (!(await find(device, params.id))) return noSnapshot;
    const snapshots = snapshotsOf(device);
    return isBusy(device) ? busy : ok({ task_id: snapshots.begin(() => snapshots.delete([params.id])) });
  }),
  endpoint(
    "PATCH",
    ONE,
    record({ description: optional(text(4096)), keep_forever: optional(flag) }),
    async ({ params, body }, device) => {
      const found = snapshotsOf(device).state.snapshots.find(({ id }) => id === params.id);
      if (!found) return noSnapshot;
      Object.assign(found, body);
      snapshotsOf(device).save();
      return ok(shown(found));
    },
  ),
  endpoint(
    "POST",
    `${ONE}/restore`,
    record({ granularity: oneOf("full", "folder", "file"), path: or(text(4096), "") }),
    async ({ params, body }, device) => {
      const found = await find(device, params.id);
      if (!found) return noSnapshot;
      if (isBusy(device)) return busy;
      const snapshots = snapshotsOf(device);
      const pre_restore_id = randomUUID();
      const inside = body.granularity === "full" ? "" : body.path;
      const task_id = snapshots.begin(() => snapshots.restore(found, pre_restore_id, inside));
      return ok({ task_id, pre_restore_id });
    },
  ),
  endpoint("GET", `${ONE}/entries`, noBody, async ({ params, query }, device) => {
    const found = await find(device, params.id);
    const entries = found && (await snapshotsOf(device).entries(found, query.get("path") ?? ""));
    return entries ? ok({ entries }) : noSnapshot;
  }),
  endpoint("GET", `${ONE}/stat`, noBody, async ({ params, query }, device) => {
    const found = await find(device, params.id);
    const real = found && snapshotsOf(device).realPath(found, query.get("path") ?? "");
    if (real === undefined) return noSnapshot;
    return eventStream(async function* () {
      const { files: total_files, folders: total_dirs, bytes: total_size } = await sumBelow(real);
      yield { event: "done", data: { total_files, total_dirs, total_size } };
    });
  }),
  endpoint("GET", `${ONE}/preview`, noBody, async (asked, device) => {
    const inside = asked.query.get("path") ?? "";
    const found = await find(device, asked.params.id);
    const real = found && snapshotsOf(device).realPath(found, inside);
    const mime = typeOf(inside);
    if (real && device.world.otherForms && mime.startsWith("text/"))
      return ok({ kind: "text", mime, data: await readFile(real, "utf8"), truncated: false });
    const reply = real === undefined ? undefined : await fileReply(real, asked);
    return reply ? { ...reply, headers: { ...reply.headers, "content-type": mime } } : noSnapshot;
  }),
];
