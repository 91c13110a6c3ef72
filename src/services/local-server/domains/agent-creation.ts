import { filledText, isRecord, oneOf, openRecord, optional, type ReadBy, type Reader } from "#shared/readers.ts";
import { pause } from "#src/utils/pause.ts";
import type { LocalServerCore } from "../core.ts";
import { call, path, run } from "../device-call.ts";
import { AgentCreationPendingError, invalidAnswer, LocalServerError, LocalTransportError } from "../errors.ts";
import type { Dispatch } from "../request-path.ts";
import { noteUnchanged } from "../settled.ts";
import { deviceAgent, type DeviceAgent } from "./agent-record.ts";
import { numberOrName } from "./readers.ts";

const CREATION_MS = 120_000;
const READ_MS = 10_000;
const POLL_MS = 1000;

export type AgentCreation = Dispatch & {
  /** Names the creation on the device, so that it can be looked up and never happens twice. */
  idempotencyKey?: string | undefined;
};

const operation = openRecord({
  operation_id: filledText(512),
  state: oneOf("pending", "succeeded", "failed"),
  agent_id: optional(filledText(512)),
  result: optional(openRecord({ id: filledText(512) })),
  error_code: optional(numberOrName),
});
export type AgentCreateOperation = ReadBy<typeof operation>;

/** Makes an agent. An agent that may exist is never reported as not made. */
export async function createAgent(
  core: LocalServerCore,
  agent: Record<string, unknown>,
  { idempotencyKey, onDispatch, onAuthRejected }: AgentCreation = {},
): Promise<DeviceAgent> {
  const deadline = performance.now() + CREATION_MS;
  let isSent = false;
  const creation = call("POST", "/api/v1/agent/agents", {
    body: agent,
    ...(idempotencyKey && { headers: { "Idempotency-Key": idempotencyKey } }),
    timeoutMs: CREATION_MS,
    acceptedHttpStatuses: [202],
    onDispatch: () => {
      isSent = true;
      onDispatch?.();
    },
    onAuthRejected: () => {
      isSent = false;
      onAuthRejected?.();
    },
    reads: (data) => data ?? null,
  });
  const answer = await run(core, creation).catch((error: unknown) => {
    throw error instanceof LocalTransportError && !isSent ? neverSent(error) : error;
  });

  const isOperation = isRecord(answer) && "state" in answer && "operation_id" in answer;
  if (!isOperation) {
    const made = deviceAgent(answer);
    if (!made) throw invalidAnswer("invalid agent creation response");
    return made;
  }
  const begun = operation(answer);
  const result = deviceAgent(begun?.result);
  if (begun?.operation_id === idempotencyKey && begun) {
    if (begun.state === "pending") return waitForAgent(core, begun.operation_id, deadline);
    if (begun.state === "failed") throw creationFailure(begun);
    if (result) return result;
  }
  throw invalidAnswer("invalid agent creation operation response");
}

const neverSent = ({ message, transportCode, stage, elapsedMs }: LocalTransportError) =>
  new LocalTransportError(message, transportCode, stage, elapsedMs, false);

const creationFailure = (failed: AgentCreateOperation) =>
  noteUnchanged(new LocalServerError(failed.error_code ?? 500, "Agent creation failed", failed));

export async function readCreateOperation(
  core: LocalServerCore,
  operationId: string,
  timeoutMs = READ_MS,
): Promise<AgentCreateOperation> {
  const reads: Reader<AgentCreateOperation> = (data) => {
    const read = operation(data);
    const isWhole = read?.state !== "succeeded" || read.agent_id !== undefined || read.result !== undefined;
    return read?.operation_id === operationId && isWhole ? read : undefined;
  };
  const unreadable = "invalid agent creation operation read-back";
  return run(core, call("GET", path`/api/v1/agent/create-operations/${operationId}`, { timeoutMs, reads, unreadable }));
}

async function waitForAgent(core: LocalServerCore, operationId: string, deadline: number): Promise<DeviceAgent> {
  const left = () => deadline - performance.now();
  const readMs = () => Math.min(READ_MS, Math.max(1, left()));
  while (left() > 0) {
    const now = await readCreateOperation(core, operationId, readMs()).catch(unlessPassing);
    if (now?.state === "failed") throw creationFailure(now);
    if (now?.state === "succeeded") {
      const made = deviceAgent(now.result) ?? (now.agent_id && (await readBack(core, now.agent_id, readMs())));
      if (made) return made;
    }
    if (left() > 0) await pause(Math.min(POLL_MS, left()));
  }
  throw new AgentCreationPendingError(operationId);
}

async function readBack(core: LocalServerCore, agentId: string, timeoutMs: number): Promise<DeviceAgent | undefined> {
  const reading = call("GET", path`/api/v1/agent/agents/${agentId}`, { timeoutMs, reads: deviceAgent });
  const agent = await run(core, reading).catch(unlessPassing);
  return agent?.id === agentId ? agent : undefined;
}

/** What the device or the way to it did wrong may be right at the next look. */
function unlessPassing(error: unknown): undefined {
  if (!(error instanceof LocalTransportError || error instanceof LocalServerError)) throw error;
}
