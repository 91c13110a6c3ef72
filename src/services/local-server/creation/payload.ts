import { MAX_CREATION_PAYLOAD } from "#shared/chat-wire.ts";
import {
  constant,
  finite,
  flag,
  list,
  mapped,
  nullable,
  oneOf,
  optional,
  or,
  type ReadBy,
  type Reader,
  readJson,
  record,
  sound,
  text,
} from "#shared/readers.ts";

/** What agents encode into the comments around a recommendation. */
const safeText = (cap: number) =>
  mapped(text(cap), (value) => (/\p{Cc}/u.test(value) ? undefined : value.trim() || undefined));
const id = safeText(160);
const fraction = mapped(finite, (value) => (value >= 0 && value <= 1 ? value : undefined));

const recommendation = mapped(
  sound(
    record({
      version: constant(1),
      type: constant("creation_recommendation"),
      creation_type: oneOf("agent", "skill", "task"),
      title: id,
      reason: safeText(500),
      dedup_key: safeText(240),
      proposal_id: id,
      expires_at: finite,
      confidence: fraction,
      action_receipts: or(flag, false),
      evidence_turn_ids: or(list(id, 8), []),
      source_turn_id: optional(id),
    }),
    { action_receipts: nullable(flag), source_turn_id: nullable(id) },
  ),
  (read) => ({
    version: read.version,
    type: read.type,
    proposalId: read.proposal_id,
    expiresAt: read.expires_at,
    creationType: read.creation_type,
    title: read.title,
    reason: read.reason,
    dedupKey: read.dedup_key,
    confidence: read.confidence,
    evidenceTurnIds: read.evidence_turn_ids,
    actionReceipts: read.action_receipts,
    ...(read.source_turn_id && { sourceTurnId: read.source_turn_id }),
  }),
);
export type CreationRecommendationEnvelope = ReadBy<typeof recommendation>;

export const recommendationActionWord = oneOf("create", "dismiss", "mute_session", "unmute_session");
export type RecommendationActionWord = ReadBy<typeof recommendationActionWord>;

const actionResult = mapped(
  record({
    version: constant(1),
    type: constant("creation_recommendation_action_result"),
    proposal_id: id,
    action: recommendationActionWord,
    status: oneOf("accepted", "rejected"),
    reason_code: optional(oneOf("proposal_not_actionable", "preference_not_persisted")),
  }),
  (read) => ({
    proposalId: read.proposal_id,
    action: read.action,
    status: read.status,
    ...(read.reason_code && { reasonCode: read.reason_code }),
  }),
);
export type CreationActionResult = ReadBy<typeof actionResult>;

/** Reads base64url, which white space may break, as JSON. */
function decode<T>(encoded: string, reader: Reader<T>): T | undefined {
  if (encoded.length > MAX_CREATION_PAYLOAD) return undefined;
  const base64 = encoded.replace(/\s+/g, "").replace(/-/g, "+").replace(/_/g, "/");
  try {
    const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
    return readJson(new TextDecoder("utf-8", { fatal: true }).decode(bytes), reader);
  } catch {
    return undefined;
  }
}

export function parsePayload(encoded: string, allowExpired = false): CreationRecommendationEnvelope | undefined {
  const read = decode(encoded, recommendation);
  return read && (allowExpired || read.expiresAt * 1000 > Date.now()) ? read : undefined;
}

export const parseActionResultPayload = (encoded: string): CreationActionResult | undefined =>
  decode(encoded, actionResult);
