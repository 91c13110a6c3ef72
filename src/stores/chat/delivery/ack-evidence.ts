import { BoundedMap } from "#shared/bounded-map.ts";
import type { ChatSendAckEvidence, DeliveryOutcome } from "./acknowledgements.ts";

/**
 * What the device has said of each turn's message. Outcomes only move forward, and what contradicts a recorded fact
 * is refused: one turn belongs to one session and one client message, and only a repetition links two turns.
 */
const MAX_ACK_EVIDENCE = 256;

type Alias = { originalTurnId: string; sessionId: string; clientMsgId: string };
const ackTurnAliasByRetry = new Map<string, Alias>();
const ackEvidenceByTurn = new BoundedMap<string, ChatSendAckEvidence>(MAX_ACK_EVIDENCE, (_, turnId) =>
  ackTurnAliasByRetry.delete(turnId),
);

const STRENGTH: Record<DeliveryOutcome, number> = { accepted: 2, duplicate_in_flight: 3, completed: 4, rejected: 4 };
const FINAL = 4;
const evidenceStrength = ({ normalizedStatus }: ChatSendAckEvidence) => STRENGTH[normalizedStatus];

export type MergedEvidence = {
  evidence: ChatSendAckEvidence;
  /** Something new was said, and it is to be acted on. */
  shouldApply: boolean;
  /** Takes the record back, for a caller that couldn't act on it. */
  undo?: () => void;
};

/** Null when the evidence contradicts the record, which then stays as it was. */
export function mergeChatSendAckEvidence(
  incoming: ChatSendAckEvidence,
  { sessionScopeVerified = false } = {},
): MergedEvidence | null {
  if (conflictsWithLedger(incoming, sessionScopeVerified)) return null;
  const { turnId } = incoming;
  const recorded = ackEvidenceByTurn.get(turnId);
  const gain = recorded ? evidenceStrength(incoming) - evidenceStrength(recorded) : 1;
  if (recorded && gain < 0) return { evidence: recorded, shouldApply: false };
  if (recorded && gain === 0) {
    const settled = evidenceStrength(recorded) === FINAL && incoming.normalizedStatus !== recorded.normalizedStatus;
    if (settled) return { evidence: recorded, shouldApply: false };
    const enriched = { ...recorded, ...incoming };
    ackEvidenceByTurn.set(turnId, enriched);
    return { evidence: enriched, shouldApply: false };
  }

  const undo = snapshot();
  const clientMsgId = incoming.clientMsgId ?? recorded?.clientMsgId;
  const evidence = { ...incoming, ...(clientMsgId !== undefined && { clientMsgId }) };
  ackEvidenceByTurn.set(turnId, evidence);
  return { evidence, shouldApply: true, undo };
}

function conflictsWithLedger(incoming: ChatSendAckEvidence, sessionScopeVerified: boolean): boolean {
  const { turnId, sessionId, clientMsgId, duplicateOf } = incoming;
  const differ = (a: string | undefined, b: string | undefined) => a !== undefined && b !== undefined && a !== b;

  const alias = ackTurnAliasByRetry.get(turnId);
  if (
    alias &&
    (alias.sessionId !== sessionId ||
      differ(clientMsgId, alias.clientMsgId) ||
      differ(duplicateOf, alias.originalTurnId))
  ) {
    return true;
  }
  for (const [retryTurnId, { originalTurnId, sessionId: aliasSession }] of ackTurnAliasByRetry) {
    if (aliasSession === sessionId) continue;
    if (originalTurnId === turnId || (duplicateOf && [retryTurnId, originalTurnId].includes(duplicateOf))) return true;
  }
  for (const known of ackEvidenceByTurn.values()) {
    const sameSession = known.sessionId === sessionId;
    if (known.turnId === turnId) {
      if (!sameSession || differ(clientMsgId, known.clientMsgId)) return true;
      continue;
    }
    const linked =
      duplicateOf === known.turnId ||
      known.duplicateOf === turnId ||
      (duplicateOf !== undefined && duplicateOf === known.duplicateOf);
    if (!sameSession && linked) return true;
    const sameMessage = clientMsgId !== undefined && clientMsgId === known.clientMsgId;
    if (sameMessage && (sameSession ? !linked : !sessionScopeVerified)) return true;
  }
  return false;
}

/** Holds once the repeated message really took the place of the turn it repeats. */
export function commitChatSendAckTurnAlias(
  retryTurnId: string,
  originalTurnId: string,
  sessionId: string,
  clientMsgId: string,
): boolean {
  const evidence = ackEvidenceByTurn.get(retryTurnId);
  const isNamed =
    evidence?.duplicateOf === originalTurnId &&
    evidence.sessionId === sessionId &&
    evidence.clientMsgId === clientMsgId;
  if (!isNamed) return false;
  const known = ackTurnAliasByRetry.get(retryTurnId);
  if (known) {
    return (
      known.originalTurnId === originalTurnId && known.sessionId === sessionId && known.clientMsgId === clientMsgId
    );
  }
  ackTurnAliasByRetry.set(retryTurnId, { originalTurnId, sessionId, clientMsgId });
  return true;
}

/** The turn is over, and with it all that was said of it and of its repetitions. */
export function clearChatSendAckEvidence(turnId: string): void {
  if (!turnId) return;
  const repetitions = [...ackEvidenceByTurn.values()].filter(({ duplicateOf }) => duplicateOf === turnId);
  for (const gone of [turnId, ...repetitions.map((evidence) => evidence.turnId)]) forget(gone);
  for (const [retryTurnId, alias] of ackTurnAliasByRetry) {
    if (alias.originalTurnId === turnId) ackTurnAliasByRetry.delete(retryTurnId);
  }
}

export function clearAllChatSendAckEvidence(): void {
  ackEvidenceByTurn.clear();
  ackTurnAliasByRetry.clear();
}

function forget(turnId: string): void {
  ackEvidenceByTurn.delete(turnId);
  ackTurnAliasByRetry.delete(turnId);
}

function snapshot(): () => void {
  const evidence = [...ackEvidenceByTurn];
  const aliases = [...ackTurnAliasByRetry];
  return () => {
    clearAllChatSendAckEvidence();
    for (const [turnId, known] of evidence) ackEvidenceByTurn.set(turnId, known);
    for (const [turnId, alias] of aliases) ackTurnAliasByRetry.set(turnId, alias);
  };
}
