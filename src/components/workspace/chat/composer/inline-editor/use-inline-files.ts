import { type ClipboardEvent, useEffect, useRef, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { referencePlaces } from "#src/stores/chat/reference-places.ts";
import { chatAttachmentRoom, notifyChatAttachmentLimit } from "#src/stores/chat/attachments.ts";
import { attachmentsShownIn } from "#src/stores/chat/composer-attachments.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { readReferences } from "./copied-references.ts";
import type { InlineFile } from "./inline-context-editor.tsx";

export const isInlineFile = (attachment: MessageAttachment): attachment is InlineFile =>
  attachment.contextLibraryType !== undefined && Boolean(attachment.path) && !attachment.followsSelection;

/** What was chosen in the library stands in the text, and can come back into it. */
export function useInlineFiles(attachments: readonly MessageAttachment[], draftKey: string | undefined) {
  /** What was taken out, cut or copied, in whatever chat. */
  const [known] = useState(() => new BoundedMap<string, MessageAttachment>());
  useEffect(
    () =>
      useChatStore.subscribe(({ connectorAuthorityEpoch }, before) => {
        // Another device has other files.
        if (connectorAuthorityEpoch !== before.connectorAuthorityEpoch) known.clear();
      }),
    [known],
  );
  const [inlineKey, setInlineKey] = useState<string>();
  const [left, setLeft] = useState<{ draftKey: string | undefined; caret: number }>();
  const handedOver = useRef<number>(undefined);
  const files = attachments.filter(isInlineFile);
  const fileAt = (path: string) =>
    attachmentsShownIn(useChatStore.getState(), draftKey).find((one) => isInlineFile(one) && one.path === path) ??
    known.get(path);
  // An editor that once held references keeps its undo history and the caret.
  if (files.length > 0 && inlineKey !== draftKey) setInlineKey(draftKey);
  /** How much text stands before a reference, also when the user comes back from another chat. */
  const places = {
    get: (path: string) => {
      const file = fileAt(path);
      return file && referencePlaces.get(file);
    },
    set: (path: string, offset: number) => {
      const file = fileAt(path);
      if (file) referencePlaces.set(file, offset);
    },
  };
  /** Each composer has its own record of a file, and with it the file's place there. */
  const insert = (references: readonly { path: string; offset: number | undefined }[]) => {
    const { addPendingAttachments } = useChatStore.getState();
    const there = attachmentsShownIn(useChatStore.getState(), draftKey).filter(isInlineFile);
    const added = references.slice(0, chatAttachmentRoom(there.length)).flatMap(({ path, offset }) => {
      const file = known.get(path);
      const own = file && { ...file };
      if (own && offset !== undefined) referencePlaces.set(own, offset);
      return own ?? [];
    });
    addPendingAttachments(added);
    if (added.length < references.length) notifyChatAttachmentLimit(added.length);
  };
  /** Where the plain text was left, and what is chosen now belongs. */
  const leftAt = left?.draftKey === draftKey ? left?.caret : undefined;
  const onHandOver = (caret: number) => {
    handedOver.current = caret;
  };
  return {
    files,
    places,
    isInline: files.length > 0 || (inlineKey !== undefined && inlineKey === draftKey),
    leftAt,
    waiting: { draftKey, files, places, leftAt, onHandOver },
    /** Where the caret stood in the plain text when its editor went. */
    takeCaret: () => {
      const caret = handedOver.current;
      handedOver.current = undefined;
      return caret;
    },
    leaveAt: (caret: number) => setLeft({ draftKey, caret }),
    remove: (path: string) => {
      const { pendingAttachments, removePendingAttachment } = useChatStore.getState();
      const index = pendingAttachments.findIndex((one) => isInlineFile(one) && one.path === path);
      const attachment = pendingAttachments[index];
      if (!attachment) return;
      known.set(path, attachment);
      removePendingAttachment(index);
    },
    copy: (paths: readonly string[]) => {
      for (const path of paths) {
        const file = fileAt(path);
        if (file) known.set(path, file);
      }
    },
    restore: (path: string) => known.has(path) && insert([{ path, offset: places.get(path) }]),
    /** References that are pasted into plain text. */
    paste: ({ clipboardData, currentTarget }: ClipboardEvent<HTMLTextAreaElement>) => {
      const isNew = ({ path }: { path: string }) => known.has(path) && !files.some((file) => file.path === path);
      const pasted = readReferences(clipboardData)?.references.filter(isNew) ?? [];
      const start = currentTarget.selectionStart;
      // Their places count from when the browser has put in the words.
      const placed = pasted.map(({ path, offset }) => ({ path, offset: start + offset }));
      if (placed.length > 0) setTimeout(() => insert(placed));
    },
  };
}
