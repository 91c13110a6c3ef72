import { randomUUID } from "node:crypto";
import type { Log } from "#platform/shell.ts";
import type { JsonStateFile } from "#platform/state-file.ts";
import { snMatches } from "#shared/device-serial.ts";
import { count, filledText, list, oneOf, readJson, record, text, type ReadBy } from "#shared/readers.ts";
import { CLIENT_REFS, isAtRest, SIDECAR_STATUS, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import { NOT_IN_ALBUM } from "#shared/transfer/account.ts";
import type { OwedWrites } from "../life/owed-writes.ts";
import type { SidecarTransferBridge } from "./bridge.ts";
import { RetryNotAppliedError } from "./task-errors.ts";
import { normalizeTargetPath } from "./target-locks.ts";
import type { SidecarTaskFollowUp } from "./task-records.ts";

const job = record({ albumId: count, mediaType: oneOf("image", "video"), ownerId: filledText(768) });
export type AlbumJob = ReadBy<typeof job>;
export type AlbumItem = { path: string; type: string };

/** The account and window that began the upload, for as long as they last. It holds the device's token, so it isn't kept. */
export type AlbumSession = {
  ownerId: string;
  deviceSn: string;
  signal: AbortSignal;
  /** Answers once the device has confirmed them. */
  addItems: (albumId: number, items: readonly AlbumItem[]) => Promise<void>;
  onAdded: (albumId: number) => void;
};

const PAGE = 500;
export const albumReceipts = list(text(8192), 10_000);

export const albumRefOf = (wanted: AlbumJob): string =>
  CLIENT_REFS.album + Buffer.from(JSON.stringify({ ...wanted, id: randomUUID() })).toString("base64url");
export const isAlbumUploadRef = (ref: string): boolean => ref.startsWith(CLIENT_REFS.album);
const jobOf = (ref: string): AlbumJob | undefined =>
  readJson(Buffer.from(ref.slice(CLIENT_REFS.album.length), "base64url").toString("utf8"), job);

const failed: SidecarTaskFollowUp = {
  state: "failed",
  errorCode: NOT_IN_ALBUM,
  errorMessage: "文件已上传，但未能加入相册",
};

type Around = {
  bridge: SidecarTransferBridge;
  receipts: JsonStateFile<string[]>;
  owedWrites: Pick<OwedWrites, "owe">;
  log: Log;
};

/** Puts uploaded pictures into their album once all of them are on the device. Only then the upload is done. */
export class AlbumUploads {
  readonly #around: Around;
  readonly #sessions = new Map<string, AlbumSession>();
  readonly #running = new Map<string, Promise<void>>();
  /** Uploads whose pictures are in the album. */
  readonly #done: Set<string>;

  constructor(around: Around) {
    this.#around = around;
    this.#done = new Set(around.receipts.read() ?? []);
    const { bridge } = around;
    bridge.hooks.albumFollowUp = (view) => (isAlbumUploadRef(view.clientRef) ? this.#stateFor(view) : undefined);
    bridge.onViewUpdated((_task, view) => void this.#observe(view));
  }

  /** For an upload that goes on, or has ended already without its album. */
  async attach(taskId: string, session: AlbumSession): Promise<void> {
    const { bridge } = this.#around;
    const view = bridge.viewOf(taskId);
    if (!view) return;
    if (!snMatches(view.route?.deviceSn, session.deviceSn))
      throw new RetryNotAppliedError("album upload has no bound device");
    this.bind(view.clientRef, session);
    if (view.status === SIDECAR_STATUS.Finish) await this.#observe(view);
  }

  /** From here on the upload's end is followed, until the account or the window goes. */
  bind(ref: string, session: AlbumSession): void {
    if (jobOf(ref)?.ownerId !== session.ownerId)
      throw new RetryNotAppliedError("album upload belongs to another account");
    this.#sessions.set(ref, session);
    session.signal.addEventListener("abort", () => this.release(ref, session), { once: true });
  }

  release(ref: string, expected = this.#sessions.get(ref)): void {
    if (expected && this.#sessions.get(ref) === expected) this.#sessions.delete(ref);
  }

  forget({ clientRef }: SidecarTaskView): void {
    this.release(clientRef);
    if (this.#done.delete(clientRef)) this.#keep();
  }

  #stateFor({ clientRef }: SidecarTaskView): SidecarTaskFollowUp {
    if (this.#done.has(clientRef)) return { state: "done" };
    return this.#sessions.has(clientRef) ? { state: "pending" } : failed;
  }

  async #observe(view: SidecarTaskView): Promise<void> {
    const { clientRef: ref, status } = view;
    if (!isAlbumUploadRef(ref)) return;
    if (status !== SIDECAR_STATUS.Finish) {
      // A new session comes with the next go.
      if (isAtRest(status)) this.release(ref);
      return;
    }
    const session = this.#sessions.get(ref);
    if (!session || this.#done.has(ref)) return;
    const known = this.#running.get(ref);
    if (known) return known;
    // It changes the task, which comes here again: by then it has to be known.
    const running = Promise.resolve()
      .then(() => this.#complete(view, session))
      .finally(() => this.#running.delete(ref));
    this.#running.set(ref, running);
    return running;
  }

  async #complete(view: SidecarTaskView, session: AlbumSession): Promise<void> {
    const { bridge, log } = this.#around;
    const { id, clientRef: ref, fileCount, route } = view;
    const isStill = () =>
      !session.signal.aborted && bridge.viewOf(id)?.clientRef === ref && snMatches(route?.deviceSn, session.deviceSn);
    const assertStill = () => {
      if (!isStill()) throw new Error("album upload context changed");
    };
    bridge.setFollowUp(id, { state: "pending" });
    try {
      const wanted = jobOf(ref);
      assertStill();
      if (!wanted || fileCount < 1) throw new Error("missing upload receipts");
      for (let at = 0; at < fileCount;) {
        const { items, total } = await bridge.filesRaw(id, at, PAGE);
        assertStill();
        if (total !== fileCount || items.length !== Math.min(PAGE, fileCount - at))
          throw new Error("incomplete upload receipts");
        const members = items.map(({ done, failed, skipped, serverPath }) => {
          const path = normalizeTargetPath(serverPath);
          if (!done || failed || skipped || !path || path === "/") throw new Error("invalid uploaded file receipt");
          return { path, type: wanted.mediaType };
        });
        // The device keeps one member for each path, so a lost answer doubles nothing.
        await session.addItems(wanted.albumId, members);
        assertStill();
        at += items.length;
      }
      this.#done.add(ref);
      this.#keep();
      this.release(ref, session);
      bridge.setFollowUp(id, { state: "done" });
      session.onAdded(wanted.albumId);
    } catch (error) {
      log("warning", "[album-upload] the pictures aren't in their album yet", error);
      this.release(ref, session);
      if (bridge.viewOf(id)?.clientRef === ref) bridge.setFollowUp(id, failed);
    }
  }

  #keep(): void {
    const { receipts, owedWrites } = this.#around;
    const write = () => receipts.write([...this.#done]);
    try {
      write();
    } catch (error) {
      owedWrites.owe("album-uploads.json", error, write);
    }
  }
}
