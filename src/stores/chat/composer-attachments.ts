import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { isRecord } from "#shared/readers.ts";
import { chatAttachmentRoom } from "./attachments.ts";
import type { ChatState } from "./state.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { without } from "#src/utils/without.ts";

/**
 * Every composer keeps its own files. Those of the one that is shown stand in `pendingAttachments`, those of the
 * others under their keys. What is chosen before a composer has a key goes along into the next one.
 */
type Composers = Pick<ChatState, "pendingAttachments" | "composerAttachmentKey" | "composerAttachmentsByKey">;
type Attachments = readonly MessageAttachment[];
/** What changes, and the files that no composer keeps any more. */
type Change = { patch: Partial<Composers>; evicted: Attachments };

const MAX_PARKED_COMPOSERS = 64;
const NONE: Attachments = [];

export const composerAttachmentsOf = (state: Composers, key: string | null): Attachments =>
  key === state.composerAttachmentKey ? state.pendingAttachments : (state.composerAttachmentsByKey[key ?? ""] ?? NONE);

/** Whether both records stand for one choice. What another window has changed comes back as new records. */
export const isSameAttachment = (one: MessageAttachment, other: MessageAttachment): boolean =>
  one === other ||
  (one.clientId === other.clientId && one.path === other.path && (one.clientId ?? one.path) !== undefined);

/** What only followed a choice in the library doesn't go with that any more. */
export const stays = ({ followsSelection: _before, ...attachment }: MessageAttachment): MessageAttachment => attachment;

/** The composer that holds some of the files, wherever the user is by now. Another one may have chosen the same. */
export function composerHolding(state: Composers, files: Attachments): string | null | undefined {
  const keys = [state.composerAttachmentKey, ...Object.keys(state.composerAttachmentsByKey)];
  const holder = (isSame: typeof isSameAttachment) =>
    keys.find((key) => composerAttachmentsOf(state, key).some((held) => files.some((one) => isSame(one, held))));
  return holder(Object.is) ?? holder(isSameAttachment);
}

/** What a composer has to show, also in the moment before it takes the place of another one. */
export function attachmentsShownIn(state: Composers, key: string | undefined): Attachments {
  const isAnyones = key === undefined || state.composerAttachmentKey === null;
  const shown = isAnyones ? state.pendingAttachments : composerAttachmentsOf(state, key);
  // Always the same empty list, or the composer would be drawn anew for each.
  return shown.length > 0 ? shown : NONE;
}

/** Gives a composer these files. One that isn't shown counts as the newest of the others. */
export function withComposerAttachments(state: Composers, key: string | null, attachments: Attachments): Change {
  if (key === state.composerAttachmentKey || key === null) {
    return { patch: { pendingAttachments: attachments }, evicted: [] };
  }
  const { kept, evicted } = parked(state.composerAttachmentsByKey, key, attachments);
  return { patch: { composerAttachmentsByKey: kept }, evicted };
}

function parked(buckets: Composers["composerAttachmentsByKey"], key: string, attachments: Attachments) {
  const entries = Object.entries({ ...without(buckets, key), ...(attachments.length > 0 && { [key]: attachments }) });
  const surplus = Math.max(entries.length - MAX_PARKED_COMPOSERS, 0);
  const evicted = entries.slice(0, surplus).flatMap(([, files]) => files);
  return { kept: Object.fromEntries(entries.slice(surplus)), evicted };
}

export function swappedComposer(state: Composers, nextKey: string | null): Change {
  const { composerAttachmentKey: key, pendingAttachments: shown, composerAttachmentsByKey } = state;
  if (key === nextKey) return { patch: {}, evicted: [] };
  const { [nextKey ?? ""]: own = [], ...others } = composerAttachmentsByKey;
  const { kept, evicted } = key === null ? { kept: others, evicted: [] } : parked(others, key, shown);
  const known = new Set(own.map(({ clientId }) => clientId));
  const orphans = key === null ? shown.filter(({ clientId }) => clientId === undefined || !known.has(clientId)) : [];
  return {
    patch: {
      pendingAttachments: [...own, ...orphans],
      composerAttachmentKey: nextKey,
      composerAttachmentsByKey: kept,
    },
    evicted,
  };
}

const questionOf = ({ recordQuestion }: MessageAttachment) => (isRecord(recordQuestion) ? recordQuestion : undefined);
const meetingOf = (attachment: MessageAttachment) => normalizeMeetingId(questionOf(attachment)?.["meetingId"]);

/** The list with the file in it. A file, and a recording, is there once. */
export function stagedAttachment(
  staged: Attachments,
  attachment: MessageAttachment,
): { outcome: "added" | "duplicate" | "limit"; list: Attachments } {
  const meeting = meetingOf(attachment);
  const isSameMeeting = (one: MessageAttachment) => meeting !== undefined && meetingOf(one) === meeting;
  const samePath = staged.find(({ path }) => path !== undefined && path === attachment.path);
  const sameMeeting = staged.find(isSameMeeting);
  const existing = samePath ?? sameMeeting;
  const addsNothing = samePath && (questionOf(samePath) || !questionOf(attachment));
  if (addsNothing && !staged.some((one) => one !== samePath && isSameMeeting(one))) {
    return { outcome: "duplicate", list: staged };
  }
  if (!existing && chatAttachmentRoom(staged.length) === 0) return { outcome: "limit", list: staged };

  const recordQuestion = [samePath, sameMeeting, attachment].flatMap((one) => (one && questionOf(one)) ?? [])[0];
  const replacement = recordQuestion ? { ...(samePath ?? attachment), recordQuestion } : attachment;
  const list = existing
    ? staged.flatMap((one) => (one === existing ? [replacement] : isSameMeeting(one) ? [] : [one]))
    : [...staged, replacement];
  return { outcome: samePath ? "duplicate" : "added", list };
}

/**
 * Gives back what a message had taken out of a conversation's composer, wherever the user is by now. Files that were
 * chosen meanwhile stay: the old ones come behind them or, unless `append`, not at all.
 */
export function restoredComposerAttachments(
  state: Composers,
  convId: string,
  attachments: Attachments = [],
  appElement?: MessageAttachment,
  append = false,
): Partial<Composers> {
  const isThere = attachments.some((one) => one.appElement);
  const returned = appElement && !isThere ? [...attachments, appElement] : attachments;
  if (returned.length === 0) return {};
  const key = state.composerAttachmentKey === null ? null : convId;
  const present = composerAttachmentsOf(state, key);
  if (present.length > 0 && !append) return {};
  return withComposerAttachments(state, key, [...present, ...returned]).patch;
}
