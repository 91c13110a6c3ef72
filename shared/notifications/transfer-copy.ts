import { mapped, type ReadBy, record } from "../readers.ts";
import { notificationDisplayName, shownText } from "./texts.ts";

const NAME = "__NAME__";
const line = shownText(80);
const body = shownText(240);
const ofEach = <T>(one: T) => ({ upload: one, download: one });

/** The words for the end of a transfer, in the user's language. The body names what was transferred. */
export const transferNoticeCopy = record({
  body: mapped(body, (text) => (text.split(NAME).length === 2 ? text : undefined)),
  /** For what has no name that may be shown. */
  fallbackName: line,
  completed: record(ofEach(line)),
  failed: record(ofEach(line)),
  partial_failed: record(ofEach(line)),
});
export type TransferNoticeCopy = ReadBy<typeof transferNoticeCopy>;

/** Until a page has said them in the user's language. */
export const DEFAULT_TRANSFER_COPY: TransferNoticeCopy = {
  body: NAME,
  fallbackName: "Your files",
  completed: { upload: "Uploaded", download: "Downloaded" },
  failed: { upload: "Upload failed", download: "Download failed" },
  partial_failed: { upload: "Not all was uploaded", download: "Not all was downloaded" },
};

type Ended = { type: "upload" | "download"; status: "completed" | "failed" | "partial_failed"; title: string };

export function formatTransferNotice({ type, status, title }: Ended, copy: TransferNoticeCopy) {
  const name = notificationDisplayName(title) || copy.fallbackName;
  return { title: copy[status][type], body: copy.body.replace(NAME, () => name) };
}
