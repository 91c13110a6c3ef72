import { agentIdFromSessionId } from "#shared/chat-protocol.ts";

/** Composers of chats that don't exist yet need keys of their own; drafts and attachments are kept under them. */
const LANDING = "new-chat:";

/**
 * The composer of an agent's next chat, for this account on this device. A chat that begins beside a page has one of its
 * own `place` there, so that what was written on the chat's own page stays.
 */
export function newAgentDraftKey(accountSub: string, deviceSn: string, agentId: string, place?: string): string {
  return LANDING + JSON.stringify([accountSub, deviceSn, agentId, ...(place ? [place] : [])]);
}

/** Whom one writes to in a composer; undefined where its key doesn't tell. */
export function agentOfComposer(composer: string): string | undefined {
  // What leaves a composer is kept beside it, under a longer name.
  if (composer.includes("\n")) return undefined;
  if (!composer.startsWith(LANDING)) return agentIdFromSessionId(composer) ?? undefined;
  const [, , agentId] = JSON.parse(composer.slice(LANDING.length)) as string[];
  return agentId;
}

/** Stands for an agent's next chat where settings are kept by conversation. */
export function provisionalId(agentId: string): string {
  return `provisional:${agentId}`;
}

/** Neither what was sent nor what was typed since is lost; trying twice doesn't double it. */
export function mergeFailedSendDraft(existing: string, sent: string): string {
  if (sent.trim() === "" || existing === sent || existing.startsWith(`${sent}\n`)) return existing;
  return existing.trim() === "" ? sent : `${sent}\n${existing}`;
}
