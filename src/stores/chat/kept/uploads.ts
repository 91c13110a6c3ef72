import { Scope } from "#shared/scope.ts";
import { t } from "#src/i18n/chat.ts";
import { listen } from "#src/services/page/listen.ts";
import { composerAttachmentsOf, withComposerAttachments } from "../composer-attachments.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { deleteSurely, inDatabase, keepSurely } from "./database.ts";
import { whenClosed, WINDOW } from "./open-windows.ts";

/**
 * Files on their way to the device are also kept on this computer until they have arrived. When their page ends before,
 * the next one sends them.
 */
type KeptUpload = {
  id: string;
  owner: string;
  composer: string;
  window: string;
  attachment: MessageAttachment;
  /** Absent when there was no room for it: then it has to be chosen again. */
  file?: File;
};

/** Copying more would take about as long as sending it. */
const LARGEST = 1024 ** 3;
type Unfinished = { composer: string; attachment: MessageAttachment };

function unfinishedIn(state: ChatState): ReadonlyMap<string, Unfinished> {
  const { composerAttachmentKey, composerAttachmentsByKey } = state;
  const composers = [...Object.keys(composerAttachmentsByKey), composerAttachmentKey ?? ""].filter(Boolean);
  return new Map(
    composers.flatMap((composer) =>
      composerAttachmentsOf(state, composer).flatMap((attachment) => {
        const { clientId, uploadStatus } = attachment;
        const isUnfinished = uploadStatus === "uploading" || uploadStatus === "failed";
        return clientId && isUnfinished ? [[clientId, { composer, attachment }] as const] : [];
      }),
    ),
  );
}

/** What the page that takes a file over knows of it. */
const leftBehind = ({ id, attachment, file }: KeptUpload): MessageAttachment => ({
  ...attachment,
  clientId: id,
  uploadStatus: "failed",
  uploadError: t(file ? "chat:pending.uploadFailed" : "chat:pending.chooseAgain"),
  ...(file && { file, isInterrupted: true }),
});

/** From now on, for one account on one device, until the result is called. */
export function keepUploads(owner: string): () => void {
  /** By attachment: the composer that it is kept for. */
  let kept: ReadonlyMap<string, string> = new Map();
  /** All that this page has had. The database has a file for a moment longer than it takes to arrive. */
  const known = new Set<string>();
  const life = new Scope();

  const keepFile = async (id: string, { composer, attachment }: Unfinished) => {
    const { file, url: _url, ...known } = attachment;
    const entry: KeptUpload = { id, owner, composer, window: WINDOW, attachment: known };
    const hasRoom =
      file instanceof File &&
      file.size <= LARGEST &&
      (await inDatabase((files) => files.put({ ...entry, file }))) !== undefined;
    // The user hears of the others, too.
    if (!hasRoom) await keepSurely(entry, () => kept.get(id) === composer);
  };
  const keep = (state: ChatState) => {
    const [before, now] = [kept, unfinishedIn(state)];
    kept = new Map([...now].map(([id, { composer }]) => [id, composer]));
    for (const id of now.keys()) known.add(id);
    for (const [id, one] of now) if (before.get(id) !== one.composer) void keepFile(id, one);
    for (const id of before.keys()) if (!now.has(id)) void deleteSurely(id);
  };

  const ofOwner = async () =>
    (((await inDatabase((files) => files.getAll())) ?? []) as KeptUpload[]).filter((one) => one.owner === owner);
  const takeOverFrom = async (closed: string) => {
    const all = await ofOwner();
    if (life.ended) return;
    const left = all.filter(({ id, window }) => window === closed && !known.has(id));
    // With this they are kept anew, in the name of this page.
    useChatStore.setState((state) =>
      left.reduce((changed, one) => {
        const attachments = [...composerAttachmentsOf(changed, one.composer), leftBehind(one)];
        return { ...changed, ...withComposerAttachments(changed, one.composer, attachments).patch };
      }, state),
    );
    // Nobody else may look before that is done.
    await inDatabase((files) => files.count());
  };
  /** The pages whose end is awaited. */
  const awaited = new Set<string>();
  const look = async () => {
    for (const { window } of await ofOwner()) {
      if (awaited.has(window)) continue;
      awaited.add(window);
      const takeOver = () => takeOverFrom(window);
      (window === WINDOW ? takeOver() : whenClosed(window, takeOver))
        .catch((error: unknown) => console.warn("[chat-upload] unfinished files can't be taken over:", error))
        .finally(() => awaited.delete(window));
    }
  };

  life.add(
    useChatStore.subscribe((state, before) => {
      const isSame =
        state.pendingAttachments === before.pendingAttachments &&
        state.composerAttachmentsByKey === before.composerAttachmentsByKey;
      if (!isSame) keep(state);
    }),
  );
  keep(useChatStore.getState());
  void look();
  // Other windows may have begun to send files, and be closed before they have sent them.
  listen(life, window, "focus", () => void look());
  return () => life.end();
}
