import { CARD_FENCE } from "#shared/chat-wire.ts";
import { isRecord } from "#shared/readers.ts";

const LABELS = {
  manual: "generatedApp.chatSidebar.sessions.divider.manual",
  modification_done: "generatedApp.chatSidebar.sessions.divider.modificationDone",
  context_long: "generatedApp.chatSidebar.sessions.divider.contextLong",
  unknown: "generatedApp.chatSidebar.sessions.divider.archived",
} as const;
/** Why an app's earlier chat was put away. */
export type DividerReason = keyof typeof LABELS;

const known = (reason: unknown): DividerReason | undefined =>
  typeof reason === "string" && Object.hasOwn(LABELS, reason) ? (reason as DividerReason) : undefined;

const CUT_REASON = /"reason"\s*:\s*"(\w+)"/;
const CUT_DIVIDER = /^\s*\{.*"(?:reason|archived_session_id)"\s*:/s;

/** What a structured card says of the change to a new chat; undefined for cards of another kind. */
export function dividerReason(body: string): DividerReason | undefined {
  let card: unknown;
  try {
    card = JSON.parse(body);
  } catch {
    return known(CUT_REASON.exec(body)?.[1]) ?? (CUT_DIVIDER.test(body) ? "unknown" : undefined);
  }
  if (!isRecord(card)) return undefined;
  const isDivider = Object.hasOwn(card, "reason") || Object.hasOwn(card, "archived_session_id");
  return known(card["reason"]) ?? (isDivider ? "unknown" : undefined);
}

export const dividerLabelKey = (reason: DividerReason) => LABELS[reason];

/** The chat that was put away, as far as the card names it. */
export const archivedSessionOf = (text: string): string | undefined =>
  /"archived_session_id"\s*:\s*"([^"\\]{1,512})"/.exec(text)?.[1];

const CARD = new RegExp(`^\\s*\`\`\`${CARD_FENCE}[^\\S\\n]*\\n(.*?)(?:\\n\`\`\`\\s*)?$`, "s");

/** The same for a whole message. One that says anything else is no divider, or its words would be lost. */
export const dividerReasonOfMessage = (text: string): DividerReason | undefined => {
  const body = text.includes(CARD_FENCE) ? CARD.exec(text)?.[1] : undefined;
  return body === undefined || body.includes("\n```") ? undefined : dividerReason(body);
};
