import { isRecord } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "./index.ts";

const key = STORAGE_KEYS.skillInstallNewSession;

function readMarks(): Record<string, unknown> {
  const marks = storage.getObject(key);
  return isRecord(marks) ? marks : {};
}

/** A skill reached this agent: its chat opens a new conversation next time, where the skill is known. */
export function markAgentNewSession(agentId: string): void {
  storage.keep(key, { ...readMarks(), [agentId]: 1 });
}

/** True once for each mark. */
export function consumeAgentNewSessionMark(agentId: string): boolean {
  const marks = readMarks();
  if (!agentId || !Object.hasOwn(marks, agentId) || !marks[agentId]) return false;
  const { [agentId]: _consumed, ...others } = marks;
  storage.keep(key, Object.keys(others).length ? others : undefined);
  return true;
}
