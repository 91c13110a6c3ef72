/** One conversation as an account sees it on a device; what is remembered of its view belongs to that. */
export type ChatViewScope = { accountId: string; deviceSn: string; sessionId: string };

export function chatViewKey({ accountId, deviceSn, sessionId }: ChatViewScope): string {
  return JSON.stringify([accountId, deviceSn, sessionId]);
}
