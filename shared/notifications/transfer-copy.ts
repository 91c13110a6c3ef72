import { mapped, optional, type ReadBy, record } from "../readers.ts";
import { notificationDisplayName, shownText } from "./texts.ts";

const NAME = "__NAME__";
const HERE = "__HERE__";
const WANTED = "__WANTED__";
/** What the pages put their numbers and names into. */
export const TRANSFER_PLACES = { name: NAME, here: HERE, wanted: WANTED };
const line = shownText(80);
const body = shownText(240);
const ofEach = <T>(one: T) => ({ upload: one, download: one });

/** The words for the end of a transfer, in the user's language. The body names what was transferred. */
export const transferNoticeCopy = record({
  body: mapped(body, (text) => (text.split(NAME).length === 2 ? text : undefined)),
  /** When some of its files are missing. Pages of an earlier version don't bring it. */
  partly: optional(
    mapped(body, (text) => ([NAME, HERE, WANTED].every((place) => text.split(place).length === 2) ? text : undefined)),
  ),
  /** For what has no name that may be shown. */
  fallbackName: line,
  completed: record(ofEach(line)),
  failed: record(ofEach(line)),
  partial_failed: record(ofEach(line)),
  /** For pictures that have come. Pages of an earlier version don't bring it. */
  notInAlbum: optional(line),
});
export type TransferNoticeCopy = ReadBy<typeof transferNoticeCopy>;

/** Until a page has said them in the user's language. */
export const DEFAULT_TRANSFER_COPY: TransferNoticeCopy = {
  body: NAME,
  fallbackName: "Your files",
  completed: { upload: "Uploaded", download: "Downloaded" },
  failed: { upload: "Upload failed", download: "Download failed" },
  partial_failed: { upload: "Not all was uploaded", download: "Not all was downloaded" },
  notInAlbum: "On your device, but not in the album yet",
};

type Ended = {
  type: "upload" | "download";
  status: "completed" | "failed" | "partial_failed";
  title: string;
  files?: { here: number; wanted: number } | undefined;
  lacksAlbum?: true | undefined;
};

export function formatTransferNotice({ type, status, title, files, lacksAlbum }: Ended, copy: TransferNoticeCopy) {
  const name = notificationDisplayName(title) || copy.fallbackName;
  const { here = 0, wanted = 0 } = files ?? {};
  const text = (files && copy.partly) ?? copy.body;
  // The name last: it may hold anything.
  const body = text
    .replace(HERE, String(here))
    .replace(WANTED, String(wanted))
    .replace(NAME, () => name);
  return { title: (lacksAlbum && copy.notInAlbum) ?? copy[status][type], body };
}
