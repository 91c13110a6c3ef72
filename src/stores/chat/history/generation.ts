import { boundedId, isSequence } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";

/**
 * The device numbers the transcripts of a session: a higher generation means that the stored one was replaced, for
 * example because the session was cleared. What was made from an older one must not land on the new one.
 */

/** Where an answer or frame says whose it is: beside its generation, or in its data. */
const IDENTITY_IN_DATA = { "history-http": false, "account-snapshot-row": false, "account-event": true } as const;
export type HistoryGenerationSource = keyof typeof IDENTITY_IN_DATA;

export type AuthorityRejection = "session" | "agent" | "envelope" | "data";
export type GenerationRejection = "stale-epoch" | "missing" | "invalid" | "lower";

type Rejected<Reason> = { rejected: Reason };

/** The generation that a value names for this session of this agent; undefined when it names none. */
export function readHistoryGenerationAuthority(
  source: HistoryGenerationSource,
  value: unknown,
  sessionId: string,
  agentId?: string,
): { stamp: unknown } | Rejected<AuthorityRejection> {
  if (!boundedId(sessionId)) return { rejected: "session" };
  if (agentId !== undefined && !boundedId(agentId)) return { rejected: "agent" };
  if (!isRecord(value)) return { rejected: "envelope" };
  const identity = IDENTITY_IN_DATA[source] ? value["data"] : value;
  if (!isRecord(identity)) return { rejected: "data" };
  const { session_id, agent_id } = identity;
  if (session_id !== undefined && session_id !== sessionId) return { rejected: "session" };
  if (agent_id !== undefined && agent_id !== agentId) return { rejected: "agent" };
  return { stamp: value["history_generation"] };
}

/** `historyGeneration` is absent until the device has named one. */
export type GenerationState = { historyGeneration?: number; historyEpoch: number };

/** Whether what was asked for under `capturedEpoch` still counts, and the state after it. */
export function decideHistoryGeneration(
  isStrict: boolean,
  state: GenerationState,
  stamp: unknown,
  capturedEpoch: number,
): { advanced: boolean; state: GenerationState } | Rejected<GenerationRejection> {
  const { historyGeneration: known, historyEpoch } = state;
  if (capturedEpoch !== historyEpoch) return { rejected: "stale-epoch" };
  if (!isStrict && known === undefined) return { advanced: false, state };
  if (stamp === undefined) return { rejected: "missing" };
  if (!isSequence(stamp)) return { rejected: "invalid" };
  if (known !== undefined && stamp < known) return { rejected: "lower" };
  if (stamp === known) return { advanced: false, state };
  return { advanced: true, state: { historyGeneration: stamp, historyEpoch: historyEpoch + 1 } };
}
