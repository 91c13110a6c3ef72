import { t } from "#src/i18n/index.ts";
import { composerAttachmentsOf, withComposerAttachments } from "./composer-attachments.ts";
import { openWindows, WINDOW } from "./page-windows.ts";
import type { ChatState } from "./state.ts";
import { useChatStore } from "./store.ts";
import type { MessageAttachment } from "./timeline/records.ts";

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
const FILES = "files";

const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error ?? new Error("the browser's database failed")));
  });

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open("morvane_uploads", 1);
  request.addEventListener("upgradeneeded", () => request.result.createObjectStore(FILES, { keyPath: "id" }));
  return settled(request);
}
let database: Promise<IDBDatabase> | undefined;

/** Undefined where it can't be done; nothing depends on it. */
async function inFiles<T>(act: (files: IDBObjectStore) => IDBRequest<T>): Promise<T | undefined> {
  if (!("indexedDB" in globalThis)) return undefined;
  try {
    database ??= openDatabase();
    return await settled(act((await database).transaction(FILES, "readwrite").objectStore(FILES)));
  } catch (error) {
    console.warn("[chat-upload] files on their way can't be kept:", error);
    return undefined;
  }
}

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
  let isOver = false;

  const keep = (state: ChatState) => {
    const now = unfinishedIn(state);
    for (const [id, { composer, attachment }] of now) {
      if (kept.get(id) === composer) continue;
      const { file, url: _url, ...known } = attachment;
      const entry: KeptUpload = { id, owner, composer, window: WINDOW, attachment: known };
      // The user hears of a file also if there is no room for it.
      void inFiles((files) => files.put(entry));
      if (file instanceof File && file.size <= LARGEST) void inFiles((files) => files.put({ ...entry, file }));
    }
    for (const id of kept.keys()) if (!now.has(id)) void inFiles((files) => files.delete(id));
    kept = new Map([...now].map(([id, { composer }]) => [id, composer]));
  };

  const takeOver = async () => {
    const open = await openWindows();
    const all = ((await inFiles((files) => files.getAll())) ?? []) as KeptUpload[];
    if (isOver) return;
    const isLeft = ({ id, window }: KeptUpload) => (window === WINDOW ? !kept.has(id) : !open?.has(window));
    const left = all.filter((one) => one.owner === owner && isLeft(one));
    kept = new Map([...kept, ...left.map(({ id, composer }) => [id, composer] as const)]);
    for (const one of left) {
      void inFiles((files) => files.put({ ...one, window: WINDOW }));
      useChatStore.setState(
        (state) =>
          withComposerAttachments(state, one.composer, [...composerAttachmentsOf(state, one.composer), leftBehind(one)])
            .patch,
      );
    }
  };

  const end = useChatStore.subscribe((state, before) => {
    const isSame =
      state.pendingAttachments === before.pendingAttachments &&
      state.composerAttachmentsByKey === before.composerAttachmentsByKey;
    if (!isSame) keep(state);
  });
  keep(useChatStore.getState());
  takeOver().catch((error: unknown) => console.warn("[chat-upload] unfinished files can't be taken over:", error));
  return () => {
    isOver = true;
    end();
  };
}

export const forgetUploads = (): Promise<unknown> => inFiles((files) => files.clear());
