import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok } from "../replies.ts";
import { type Batch, type BatchTask, endTask } from "../scenario/batches.ts";

const AGENT = "/api/v1/agents/:agent";
/** Bytes of a log in one answer. */
const PAGE = 262_144;

const batchesOf = ({ chat }: Device, agent: string): Batch[] =>
  [...chat.sessions.values()].flatMap(({ view, batches }) => (view.agent_id === agent ? batches : []));

function interrupt(device: Device, batch: Batch | undefined, tasks: readonly BatchTask[] = []) {
  const running = tasks.filter(({ status }) => status === "running");
  for (const task of running) if (batch) endTask(batch, task, "interrupted", device.world.now());
  return ok({ interrupted: running.length > 0 });
}

/** A part of the text that begins and ends between characters. */
function pageOf(text: string, offset: number) {
  const bytes = Buffer.from(text);
  let end = Math.min(offset + PAGE, bytes.length);
  while (end < bytes.length && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--;
  const content = bytes.subarray(offset, end).toString();
  return { content, next_offset: Math.max(end, offset), size: bytes.length, eof: end >= bytes.length };
}

export const delegationEndpoints: Endpoint[] = [
  endpoint("GET", `${AGENT}/delegations`, noBody, ({ query }, { chat }) => {
    const session_id = query.get("session_id") ?? "";
    const batches = (chat.sessions.get(session_id)?.batches ?? []).toReversed();
    return ok({
      delegations: batches.map(({ tasks, started, ...batch }) => ({
        ...batch,
        session_id,
        started: new Date(started).toISOString(),
        task_count: tasks.length,
        tasks: tasks.map(({ index, goal, status }) => ({ index, goal, status })),
      })),
    });
  }),
  endpoint("GET", `${AGENT}/delegations/live/:id/tasks/:task/log`, noBody, ({ params, query }, device) => {
    const batch = batchesOf(device, params.agent).find(({ delegation_id }) => delegation_id === params.id);
    const task = batch?.tasks[Number(params.task)];
    return task ? ok(pageOf(task.log, Number(query.get("offset")) || 0)) : notFound("no such task");
  }),
  endpoint("POST", `${AGENT}/delegations/:id/cancel`, noBody, ({ params }, device) => {
    const batch = batchesOf(device, params.agent).find(({ delegation_id }) => delegation_id === params.id);
    return interrupt(device, batch, batch?.tasks);
  }),
  endpoint("POST", `${AGENT}/subagents/:id/interrupt`, noBody, ({ params }, device) => {
    const isMeant = ({ subagent_id }: BatchTask) => subagent_id === params.id;
    const batch = batchesOf(device, params.agent).find(({ tasks }) => tasks.some(isMeant));
    return interrupt(device, batch, batch?.tasks.filter(isMeant));
  }),
];
