import { finite, list, record, text, within } from "#shared/readers.ts";
import { snMatches } from "#shared/device-serial.ts";
import { LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/*
 * Older devices make a channel first and are told afterwards that it belongs to a chat. Where that didn't reach them, it
 * is kept until it does, also over a restart.
 */

const lostMark = record({
  deviceSn: text(64),
  conversationId: text(512),
  agentId: text(512),
  kind: text(64),
  channelId: within(1, Number.MAX_SAFE_INTEGER),
  revision: finite,
  appId: text(1024),
  at: finite,
});
export type LostMark = NonNullable<ReturnType<typeof lostMark>>;
type Place = Pick<LostMark, "deviceSn" | "conversationId" | "agentId" | "kind">;

const MOST = 32;
const GONE: readonly unknown[] = [95001, 95036];

const allMarks = (): LostMark[] => list(lostMark, MOST)(readOwnedRecord(STORAGE_KEYS.lostChatMarks)) ?? [];
const isOf = (mark: LostMark, place: Place) =>
  snMatches(mark.deviceSn, place.deviceSn) &&
  mark.conversationId === place.conversationId &&
  mark.agentId === place.agentId &&
  mark.kind === place.kind;

/** Where there is no room the channel works all the same, and stands in the settings. */
const write = (marks: LostMark[]): boolean =>
  writeOwnedRecord(STORAGE_KEYS.lostChatMarks, marks.toSorted((a, b) => b.at - a.at).slice(0, MOST));

export const lostMarkOf = (place: Place): LostMark | undefined => allMarks().find((mark) => isOf(mark, place));

/** Gives a channel to its chat. False when it has to be tried again. */
export async function markForChat(client: LocalServerClient, mark: Omit<LostMark, "at">): Promise<boolean> {
  const others = () => allMarks().filter((one) => !isOf(one, mark));
  try {
    await client.markChannelCreatedViaChat(mark.agentId, mark.kind, {
      expected_channel_id: mark.channelId,
      expected_revision: mark.revision,
      expected_app_id: mark.appId,
    });
  } catch (error) {
    const isOver = error instanceof LocalServerError && GONE.includes(error.code);
    if (!isOver) {
      write([...others(), { ...mark, at: Date.now() }]);
      return false;
    }
  }
  write(others());
  return true;
}
