import { createHash, type Hash, randomBytes, randomUUID } from "node:crypto";
import { constant, count, filledText, oneOf, record } from "#shared/readers.ts";
import { recipientKey } from "../../agents/qai1.ts";
import { noBody } from "../../http/routes.ts";
import { takeSessions } from "../agents/moved-sessions.ts";
import { tellOfAgent } from "../chat/connections.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { rememberedFor } from "../remembered.ts";
import { notFound, ok, refusal } from "../replies.ts";

/** What becomes of an agent of the same name that has moved here before. */
const CONFLICTS = ["keep_both", "replace", "ask"] as const;
type Conflict = (typeof CONFLICTS)[number];
type Upload = {
  agentName: string;
  size: number;
  sha256: string;
  conflict: Conflict;
  chunks: number;
  next: number;
  hash: Hash;
  bytes: Buffer[];
};
type Job = {
  import_id: string;
  status: "completed" | "failed" | "cancelled" | "waiting_for_decision";
  sha256: string;
  agent_id?: string;
  sessions?: number;
  error?: string;
  /** The agent that is here already; the job waits until somebody has said what becomes of it. */
  decision?: { kind: "replace_agent"; agent_id: string; agent_name: string };
};

const PATH = "/api/v1/agent-import";
const JOB = `${PATH}/jobs/:job` as const;
const CHUNK_BYTES = 4 * 1024 * 1024;
const keptOf = keptFor(() => ({
  key: recipientKey(),
  uploads: new Map<string, Upload>(),
  /** The jobs of bundles that are here already, by the upload or transfer with which they came. */
  arrived: new Map<string, string>(),
  /** Bundles that wait for a decision, by their job. */
  waiting: new Map<string, { agentName: string; bundle: Buffer }>(),
}));
/** The jobs, and which agents have come so. */
const movedTo = rememberedFor("moved agents", () => ({ jobs: new Map<string, Job>(), agents: new Set<string>() }), {
  wake: ({ jobs }) => {
    // Its bundle was nowhere but in the memory.
    for (const job of jobs.values()) if (job.status === "waiting_for_decision") job.status = "failed";
  },
});

const conflictOf = (value: unknown): Conflict => oneOf(...CONFLICTS)(value) ?? "keep_both";
const beginning = record({
  agent_name: filledText(256),
  plaintext_size: count,
  plaintext_sha256: filledText(64),
  on_conflict: conflictOf,
});
const noUpload = notFound("no such upload");
const noJob = notFound("no such import");

const earlierOf = (device: Device, name: string) =>
  device.chat.agents.findLast((agent) => agent.name === name && movedTo(device).agents.has(agent.id));

/** The agent arrives with its sessions, beside an earlier one or in its place. */
function settle(
  device: Device,
  job: Job,
  { agentName, bundle }: { agentName: string; bundle: Buffer },
  replaces: boolean,
) {
  const { chat, world } = device;
  const earlier = replaces ? earlierOf(device, agentName) : undefined;
  const created_at = new Date(world.now()).toISOString();
  const agent = earlier ?? { id: `agent-${randomUUID()}`, name: agentName, created_at };
  if (earlier) {
    for (const { view } of chat.sessions.values()) if (view.agent_id === agent.id) chat.sessions.delete(view.id);
  } else chat.agents.push(agent);
  movedTo(device).agents.add(agent.id);
  const sessions = takeSessions(device, agent.id, bundle);
  tellOfAgent(device, earlier ? "agent.updated" : "agent.created", agent.id);
  delete job.decision;
  Object.assign(job, { status: "completed", agent_id: agent.id, sessions });
}

/** The job of a bundle that is here; without one it arrived changed. */
function arrive(device: Device, agentName: string, conflict: Conflict, bundle: Buffer | undefined): Job {
  const sha256 = createHash("sha256")
    .update(bundle ?? "")
    .digest("hex");
  const job: Job = { import_id: randomUUID(), status: "failed", sha256, error: "the bundle arrived changed" };
  movedTo(device).jobs.set(job.import_id, job);
  if (!bundle) return job;
  delete job.error;
  const earlier = earlierOf(device, agentName);
  if (earlier && conflict === "ask") {
    keptOf(device).waiting.set(job.import_id, { agentName, bundle });
    job.status = "waiting_for_decision";
    job.decision = { kind: "replace_agent", agent_id: earlier.id, agent_name: earlier.name };
  } else settle(device, job, { agentName, bundle }, conflict === "replace");
  return job;
}

/** Agents that arrive as bundles, each with its sessions. */
export const agentImportEndpoints: Endpoint[] = [
  endpoint("GET", `${PATH}/capabilities`, noBody, () =>
    ok({ protocol_version: 1, sources: ["codex", "claude_code"], transports: ["device", "cloud"] }),
  ),
  endpoint("GET", `${PATH}/recipient-key`, noBody, (_, device) =>
    ok({ runtime_id: device.sn, key_id: "1", public_key: keptOf(device).key.publicKeyBase64url }),
  ),
  // The device fetches it when it is asked about it first.
  endpoint("GET", `${PATH}/transfers`, noBody, ({ query }, device) => {
    const id = query.get("transfer_id") ?? "";
    const { key, arrived } = keptOf(device);
    const known = arrived.get(id);
    if (known) return ok({ transfer_id: id, import_id: known });
    const found = device.cloud.takeAgentTransfer?.(device.sn, id);
    if (!found) return notFound("no such transfer");
    let bundle: Buffer | undefined;
    try {
      bundle = key.open(found.sealed);
    } catch {
      bundle = undefined;
    }
    const { import_id } = arrive(device, found.agentName, conflictOf(found.onConflict), bundle);
    arrived.set(id, import_id);
    return ok({ transfer_id: id, import_id });
  }),

  endpoint("POST", `${PATH}/uploads`, beginning, ({ body }, device) => {
    const upload_id = randomBytes(16).toString("hex");
    const { agent_name: agentName, plaintext_size: size, plaintext_sha256: sha256, on_conflict: conflict } = body;
    const chunks = Math.ceil(size / CHUNK_BYTES);
    const begun = { next: 0, hash: createHash("sha256"), bytes: [] };
    keptOf(device).uploads.set(upload_id, { agentName, size, sha256, conflict, chunks, ...begun });
    return { ...ok({ upload_id, chunk_bytes: CHUNK_BYTES, total_chunks: chunks }), status: 201 };
  }),
  endpoint("PUT", `${PATH}/uploads/:upload/chunks/:index`, noBody, ({ params, bytes }, device) => {
    const upload = keptOf(device).uploads.get(params.upload);
    if (!upload) return noUpload;
    const index = Number(params.index);
    // Another try begins at the first chunk again.
    if (index === 0) Object.assign(upload, { next: 0, hash: createHash("sha256"), bytes: [] });
    if (index !== upload.next) return refusal(409, "another chunk comes first");
    upload.hash.update(bytes);
    upload.bytes.push(bytes);
    upload.next++;
    return ok();
  }),
  endpoint("POST", `${PATH}/uploads/:upload/complete`, noBody, ({ params }, device) => {
    const { uploads, arrived } = keptOf(device);
    const accepted = (import_id: string) => ({ ...ok({ import_id, status: "importing" }), status: 202 });
    const known = arrived.get(params.upload);
    if (known) return accepted(known);
    const upload = uploads.get(params.upload);
    if (!upload) return noUpload;
    if (upload.next !== upload.chunks) return refusal(409, "chunks are missing");
    uploads.delete(params.upload);
    const isWhole = upload.hash.digest("hex") === upload.sha256;
    const job = arrive(device, upload.agentName, upload.conflict, isWhole ? Buffer.concat(upload.bytes) : undefined);
    arrived.set(params.upload, job.import_id);
    return accepted(job.import_id);
  }),
  endpoint("DELETE", `${PATH}/uploads/:upload`, noBody, ({ params }, device) =>
    keptOf(device).uploads.delete(params.upload) ? { ...ok(), status: 204 } : noUpload,
  ),
  endpoint("GET", JOB, noBody, ({ params }, device) => {
    const job = movedTo(device).jobs.get(params.job);
    return job ? ok(job) : noJob;
  }),
  endpoint(
    "POST",
    `${JOB}/decisions`,
    record({ decision: oneOf("keep_both", "replace") }),
    ({ params, body }, device) => {
      const job = movedTo(device).jobs.get(params.job);
      const arrived = keptOf(device).waiting.get(params.job);
      if (!job) return noJob;
      if (!arrived) return refusal(409, "nothing is to be decided", { type: "conflict" });
      keptOf(device).waiting.delete(params.job);
      settle(device, job, arrived, body.decision === "replace");
      return ok(job);
    },
  ),
  endpoint("POST", `${JOB}/actions`, record({ action: constant("cancel") }), ({ params }, device) => {
    const job = movedTo(device).jobs.get(params.job);
    if (!job) return noJob;
    if (keptOf(device).waiting.delete(params.job)) {
      delete job.decision;
      job.status = "cancelled";
    }
    return ok(job);
  }),
];
