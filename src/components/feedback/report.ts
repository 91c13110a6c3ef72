import { createStore, type StoreApi } from "zustand/vanilla";
import {
  AttachmentValidationError,
  type PendingAttachment,
  validateAttachmentFile,
  type AttachmentProblem,
} from "#src/services/feedback/attachments.ts";
import { buildSubmitBody, type Report, submitFeedback } from "#src/services/feedback/submit.ts";
import { AttachmentUploadError, uploadAttachment } from "#src/services/feedback/upload.ts";

export type ReportFile = PendingAttachment & {
  /** From 0 to 1, while it is on its way. */
  progress?: number;
  /** Its id at the cloud, once it is there. */
  uploadedId?: string;
};

type ReportState = {
  files: readonly ReportFile[];
  /** What was wrong with the files that were chosen last. */
  refused: readonly { name: string; code: AttachmentProblem }[];
  /** Files are being looked at that may go along. */
  isReading: boolean;
  step: "writing" | "uploading" | "sending" | "sent";
};

type Order = Omit<Report, "attachmentIds">;

/** One report on its way to support. However often it is tried, it arrives once, and no file is sent twice. */
export class ReportSender {
  readonly store: StoreApi<ReportState> = createStore<ReportState>(() => ({
    files: [],
    refused: [],
    isReading: false,
    step: "writing",
  }));
  #reading = Promise.resolve();
  #cancel = new AbortController();
  #last: { body: string; key: string } | undefined;

  /** One choice after the other: whether a file may go along depends on those before it. */
  add(files: readonly File[]): Promise<void> {
    const own = (this.#reading = this.#reading.then(() => this.#read(files)));
    this.store.setState({ isReading: true });
    return own.finally(() => own === this.#reading && this.store.setState({ isReading: false }));
  }

  async #read(files: readonly File[]): Promise<void> {
    this.store.setState({ refused: [] });
    for (const file of files) {
      try {
        const taken = this.store.getState().files;
        const read = await validateAttachmentFile(file, taken);
        const added = { id: crypto.randomUUID(), file, ...read };
        this.store.setState((state) => ({ files: [...state.files, added] }));
      } catch (error) {
        const code = error instanceof AttachmentValidationError ? error.code : "unsupportedHeader";
        this.store.setState(({ refused }) => ({ refused: [...refused, { name: file.name, code }] }));
      }
    }
  }

  remove(id: string): void {
    this.store.setState(({ files }) => ({ files: files.filter((file) => file.id !== id), refused: [] }));
  }

  cancel(): void {
    this.#cancel.abort();
  }

  /** Fails with what went wrong; then all is as it was, and what has arrived already stays there. */
  async send(order: () => Promise<Order>): Promise<void> {
    this.#cancel = new AbortController();
    const { signal } = this.#cancel;
    try {
      this.store.setState({ step: "uploading" });
      for (const { id, uploadedId } of this.store.getState().files) if (!uploadedId) await this.#upload(id, signal);
      const attachmentIds = this.store.getState().files.flatMap(({ uploadedId }) => uploadedId ?? []);
      this.store.setState({ step: "sending" });
      const report = { ...(await order()), attachmentIds };
      if (signal.aborted) throw new AttachmentUploadError("aborted", "report aborted");
      const body = JSON.stringify(buildSubmitBody(report));
      // Another text is another report.
      if (this.#last?.body !== body) this.#last = { body, key: crypto.randomUUID() };
      await submitFeedback(report, this.#last.key, signal);
      this.store.setState({ step: "sent" });
    } catch (error) {
      this.store.setState(({ files }) => ({
        step: "writing",
        files: files.map(({ progress: _progress, ...file }) => file),
      }));
      throw signal.aborted ? new AttachmentUploadError("aborted", "report aborted") : error;
    }
  }

  async #upload(id: string, signal: AbortSignal): Promise<void> {
    const file = this.store.getState().files.find((one) => one.id === id);
    if (!file) return;
    const change = (news: Partial<ReportFile>) =>
      this.store.setState(({ files }) => ({ files: files.map((one) => (one.id === id ? { ...one, ...news } : one)) }));
    change({ progress: 0 });
    const uploadedId = await uploadAttachment(file, { signal, onProgress: (progress) => change({ progress }) });
    change({ uploadedId, progress: 1 });
  }
}
