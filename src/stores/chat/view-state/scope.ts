/**
 * One conversation as an account sees it on a device; what is remembered of its view belongs to that. Where it is shown
 * beside a page it has a `place` of its own there, and the chat itself stays as it was left.
 */
export type ChatViewScope = { accountId: string; deviceSn: string; sessionId: string; place?: string };

export function chatViewKey({ accountId, deviceSn, sessionId, place }: ChatViewScope): string {
  return JSON.stringify([accountId, deviceSn, sessionId, ...(place ? [place] : [])]);
}
