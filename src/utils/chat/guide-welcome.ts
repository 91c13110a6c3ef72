import { isRecord } from "#shared/readers.ts";
import type { ChatSendContext } from "./timeline/records.ts";

/** Everything a message may carry besides the guide's own reference. */
const OTHER_CONTENT = [
  "attachments",
  "media",
  "appElementAttachment",
  "inboundAttachmentUnavailable",
  "inboundMediaUnavailable",
  "quotes",
  "quoted",
  "responseMode",
  "goal",
  "skillSlug",
  "cameraVisualReference",
  "action",
  "outboundIntent",
  "intent",
] as const;

export type GuideWelcomeInput = { context?: ChatSendContext | undefined } & {
  readonly [Field in (typeof OTHER_CONTENT)[number]]?: unknown;
};

/** The onboarding guide hands over to the agent, which then speaks first: nothing else is in the message. */
export function isGuideWelcomeTrigger(input: GuideWelcomeInput): boolean {
  const [entry, ...others] = input.context ?? [];
  if (entry?.kind !== "guide_ai" || others.length > 0 || !isRecord(entry.ref)) return false;
  const session = entry.ref["onboarding_session_id"];
  if (typeof session !== "string" || session.trim() === "") return false;
  return OTHER_CONTENT.every((field) => {
    const value = input[field];
    return Array.isArray(value) ? value.length === 0 : !value;
  });
}
