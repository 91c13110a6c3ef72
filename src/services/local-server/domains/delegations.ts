import {
  numeric,
  flag,
  isRecord,
  list,
  openRecord,
  optional,
  or,
  record,
  text,
  within,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { call, domain, path, withQuery } from "../device-call.ts";
import { amount, cutText } from "./readers.ts";

/** The most tasks that an agent hands on at once. */
const MOST_ROWS = 32;
const LONGEST_LOG = 262_144;

const task = record({
  index: within(0, MOST_ROWS - 1),
  goal: optional(cutText(4096)),
  status: optional(cutText(4096)),
});

const row = record({
  delegation_id: text(160),
  session_id: optional(text(512)),
  started: optional(cutText(80)),
  turn_id: optional(cutText(160)),
  updated_at: optional(numeric),
  tasks: or(list(task, MOST_ROWS), []),
});
type Row = ReadBy<typeof row>;

/** Work that an agent has handed on to others. */
export type DelegationEntry = Omit<Row, "session_id"> & { session_id: string; task_count: number };

/** Rows of other conversations are left out. */
export function parseDelegationEntries(answer: unknown, sessionId: string): DelegationEntry[] {
  const entry: Reader<DelegationEntry> = (value) => {
    const read = row(value);
    if (!read?.delegation_id || (read.session_id || sessionId) !== sessionId || !isRecord(value)) return undefined;
    const counted = Math.trunc(Number(value["task_count"])) || read.tasks.length;
    const task_count = Math.min(Math.max(counted, 0), MOST_ROWS);
    return { ...read, session_id: sessionId, task_count };
  };
  return list(entry, MOST_ROWS)(isRecord(answer) ? answer["delegations"] : undefined) ?? [];
}

const taskLog = record({
  content: or(cutText(LONGEST_LOG), ""),
  next_offset: amount,
  size: amount,
  eof: (value) => value === true,
});
export type DelegationTaskLog = ReadBy<typeof taskLog>;

const stopped = openRecord({ interrupted: or(flag, false) });

function requireTaskIndex(index: number): void {
  if (within(0, MOST_ROWS - 1)(index) === undefined) throw new Error("Invalid delegation task index");
}

export const createDelegationsDomain = domain({
  listAgentDelegations: (agentId: string, sessionId: string) =>
    call("GET", withQuery(path`/api/v1/agents/${agentId}/delegations`, { session_id: sessionId }), {
      reads: (answer) => parseDelegationEntries(answer, sessionId),
    }),
  /** What a task has written so far, from a place on. */
  getDelegationTaskLog: (agentId: string, delegationId: string, taskIndex: number, offset = 0) => {
    requireTaskIndex(taskIndex);
    const log = path`/api/v1/agents/${agentId}/delegations/live/${delegationId}/tasks/${taskIndex}/log`;
    return call("GET", withQuery(log, { offset: Math.max(0, Math.floor(offset)) }), { reads: taskLog });
  },
  cancelDelegation: (agentId: string, delegationId: string) =>
    call("POST", path`/api/v1/agents/${agentId}/delegations/${delegationId}/cancel`, { reads: stopped }),
  interruptSubagent: (agentId: string, subagentId: string) =>
    call("POST", path`/api/v1/agents/${agentId}/subagents/${subagentId}/interrupt`, { reads: stopped }),
});
