import { create } from "zustand";
import type { Conversation } from "#src/stores/chat/converters/conversation.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

const MOST_KEPT = 200;
type SeenAt = Readonly<Record<string, number>>;

function keptSeen(): SeenAt {
  const kept = storage.getObject(STORAGE_KEYS.agentOfficeSeen) ?? {};
  return Object.fromEntries(
    Object.entries(kept).filter((entry): entry is [string, number] => Number.isFinite(entry[1])),
  );
}
/** Until when the user has read what each agent said, here in the office. The chat's own marks stay as they are. */
const useSeen = create<{ seenAt: SeenAt }>(() => ({ seenAt: keptSeen() }));

export function markOfficeReplySeen(agentId: string, now = Date.now()): void {
  const { [agentId]: _before, ...others } = useSeen.getState().seenAt;
  const seenAt = Object.fromEntries([...Object.entries(others), [agentId, now]].slice(-MOST_KEPT));
  useSeen.setState({ seenAt });
  storage.keep(STORAGE_KEYS.agentOfficeSeen, seenAt);
}

export const useOfficeSeen = (): SeenAt => useSeen(({ seenAt }) => seenAt);

/** The same conversations have news that have it in the rail, but for what was read in the office. */
export const officeNews = (conversations: readonly Conversation[] | undefined, seenAt = 0): Conversation[] =>
  (conversations ?? []).filter(({ isRead, updatedAt }) => isRead === false && updatedAt > seenAt);
