import { finite, flag, mapped, oneOf, optional, type ReadBy, record, text } from "#shared/readers.ts";
import type { CardAction, ChatAttachment } from "#src/utils/chat/timeline/records.ts";

/** What a notice may offer to do about itself. */
export const isNoticeCta = oneOf("dismiss", "retry", "top_up", "relogin", "configure_model", "open_agent");

const free = optional(text());

const payloads = {
  "channel.connect": record({ channel_kind: free }),
  "connector.connect": record({ provider: free, blocking: optional(flag) }),
  "artifact.recommendation": record({
    title: free,
    reason: free,
    confidence: optional(finite),
    artifact_type: free,
  }),
  "agent-template.recommendation": record({ template_id: free, title: free, reason: free }),
  "interactive.notice": record({
    code: free,
    recoverable: optional(flag),
    will_retry: optional(flag),
    reason: free,
    cta: optional(isNoticeCta),
    provider: free,
    model: free,
    provider_error_code: free,
  }),
  "content.media": record({ source: free, truncated: optional(flag), call_id: free }),
  "content.summary": record({ title: free, truncated: optional(flag) }),
};
type PayloadKind = keyof typeof payloads;
type PayloadOf<Kind extends PayloadKind> = ReadBy<(typeof payloads)[Kind]>;

/** The fields that can be used. Each stands alone: a bad one never takes the others with it. */
export const readAttachmentPayload = <Kind extends PayloadKind>(
  kind: Kind,
  raw: Record<string, unknown>,
): PayloadOf<Kind> => payloads[kind](raw) as PayloadOf<Kind>;

type ActionSpec = { available: boolean; disabled: boolean };

/**
 * Whether a card's control is offered, by the first of the ids that its maker names. Old makers name none and mean
 * all; where the list was damaged, nobody knows what was meant to be offered, so nothing is.
 */
export function attachmentActionSpec(
  { actions, actionsMalformed = false }: Pick<ChatAttachment, "actions" | "actionsMalformed">,
  ...ids: string[]
): ActionSpec {
  const declared = ids.map((id) => actions?.find((action: CardAction) => action.id === id)).find(Boolean);
  if (declared) return { available: true, disabled: declared.disabled === true };
  return { available: !actions && !actionsMalformed, disabled: false };
}

const filled = mapped(text(), (value) => value || undefined);
const memory = record({ id: filled, source: filled, excerpt: filled, score: optional(finite) });
export type MemoryItem = ReadBy<typeof memory>;

/** What an agent looked up in its memory, or put there. */
export const memoryItemsOf = ({ payload }: Pick<ChatAttachment, "payload">): MemoryItem[] => {
  const { items } = payload;
  return Array.isArray(items) ? items.flatMap((item) => memory(item) ?? []) : [];
};
