import { createHash, type Hash, randomBytes, randomUUID } from "node:crypto";
import { count, filledText, record } from "#shared/readers.ts";
import { recipientKey } from "../../agents/qai1.ts";
import { noBody } from "../../http/routes.ts";
import { tellOfAgent } from "../chat/connections.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

/** Agents that arrive as bundles. What lies in one isn't looked at; its digest is. */

type Upload = { agentName: string; size: number; sha256: string; chunks: number; next: number; hash: Hash };
type Job = { import_id: string; status: string; sha256: string; agent_id?: string; error?: string };

const PATH = "/api/v1/agent-import";
const CHUNK_BYTES = 4 * 1024 * 1024;
const keptOf = keptFor(() => ({
  key: recipientKey(),
  uploads: new Map<string, Upload>(),
  jobs: new Map<string, Job>(),
}));

const beginning = record({
  agent_name: filledText(256),
  plaintext_size: count,
  plaintext_sha256: filledText(64),
});
const noUpload = notFound("no such upload");

export const agentImportEndpoints: Endpoint[] = [
  endpoint("GET", `${PATH}/capabilities`, noBody, () =>
    ok({ protocol_version: 1, sources: ["codex", "claude_code"], transports: ["device", "cloud"] }),
  ),
  endpoint("GET", `${PATH}/recipient-key`, noBody, (_, device) =>
    ok({ runtime_id: device.sn, key_id: "1", public_key: keptOf(device).key.publicKeyBase64url }),
  ),
  endpoint("GET", `${PATH}/transfers`, noBody, () => notFound("no such transfer")),

  endpoint("POST", `${PATH}/uploads`, beginning, ({ body }, device) => {
    const upload_id = randomBytes(16).toString("hex");
    const { agent_name: agentName, plaintext_size: size, plaintext_sha256: sha256 } = body;
    const chunks = Math.ceil(size / CHUNK_BYTES);
    keptOf(device).uploads.set(upload_id, { agentName, size, sha256, chunks, next: 0, hash: createHash("sha256") });
    return { ...ok({ upload_id, chunk_bytes: CHUNK_BYTES, total_chunks: chunks }), status: 201 };
  }),
  endpoint("PUT", `${PATH}/uploads/:upload/chunks/:index`, noBody, ({ params, bytes }, device) => {
    const upload = keptOf(device).uploads.get(params.upload);
    if (!upload) return noUpload;
    const index = Number(params.index);
    // Another try begins at the first chunk again.
    if (index === 0) Object.assign(upload, { next: 0, hash: createHash("sha256") });
    if (index !== upload.next) return refusal(409, "another chunk comes first");
    upload.hash.update(bytes);
    upload.next++;
    return ok();
  }),
  endpoint("POST", `${PATH}/uploads/:upload/complete`, noBody, ({ params }, device) => {
    const { uploads, jobs } = keptOf(device);
    const upload = uploads.get(params.upload);
    if (!upload) return noUpload;
    if (upload.next !== upload.chunks) return refusal(409, "chunks are missing");
    uploads.delete(params.upload);
    const sha256 = upload.hash.digest("hex");
    const job: Job = { import_id: randomUUID(), status: "failed", sha256, error: "the bundle arrived changed" };
    if (sha256 === upload.sha256) {
      const created_at = new Date(device.world.now()).toISOString();
      const agent = { id: `agent-${randomUUID()}`, name: upload.agentName, created_at };
      device.chat.agents.push(agent);
      tellOfAgent(device, "agent.created", agent.id);
      Object.assign(job, { status: "completed", agent_id: agent.id, error: undefined });
    }
    jobs.set(job.import_id, job);
    return { ...ok({ import_id: job.import_id, status: "importing" }), status: 202 };
  }),
  endpoint("DELETE", `${PATH}/uploads/:upload`, noBody, ({ params }, device) =>
    keptOf(device).uploads.delete(params.upload) ? { ...ok(), status: 204 } : noUpload,
  ),
  endpoint("GET", `${PATH}/jobs/:job`, noBody, ({ params }, device) => {
    const job = keptOf(device).jobs.get(params.job);
    return job ? ok(job) : notFound("no such import");
  }),
];
