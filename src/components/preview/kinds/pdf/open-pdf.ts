import type { PDFDataRangeTransport, PDFDocumentProxy } from "pdfjs-dist";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileChangedError } from "../reading/windowed-reader.ts";
import { EmptyFileError } from "../whole-file/file-errors.ts";
import { readWholeFile } from "../whole-file/read-whole-file.ts";
import { loadPdfjs, type Pdfjs } from "./load-pdfjs.ts";

const PIECE_BYTES = 256 * 1024;
/** Where a device gives files only as a whole. */
const LARGEST_WHOLE = 64 * 1024 * 1024;
const MOST_TRIES = 3;

/** What some documents need beside themselves lies in a folder of the pages. */
const resources = (folder: string) => new URL(`pdf/${folder}/`, document.baseURI).href;

/**
 * Fetches those parts of a file that the shown pages need. Each has the device's token of its moment, so a document can be
 * read on after hours.
 */
function deviceRanges(
  { PDFDataRangeTransport }: Pdfjs,
  client: LocalServerClient,
  path: string,
  first: { bytes: Uint8Array; total: number; version: string | undefined },
  fail: (error: unknown) => void,
): PDFDataRangeTransport {
  const left = new AbortController();
  const { signal } = left;
  const read = async (offset: number, end: number): Promise<Uint8Array> => {
    for (let tries = 1; ; tries++) {
      try {
        const range = { offset, length: end - offset };
        const { bytes, total, version } = await client.getFileBytes(path, { range, signal });
        if (version !== first.version || total !== first.total) throw new FileChangedError(path);
        return bytes;
      } catch (error) {
        if (signal.aborted || error instanceof FileChangedError || tries === MOST_TRIES) throw error;
      }
    }
  };
  const ranges = new PDFDataRangeTransport(first.total, first.bytes);
  ranges.requestDataRange = (begin, end) =>
    void read(begin, end).then(
      (bytes) => signal.aborted || ranges.onDataRange(begin, bytes),
      (error: unknown) => signal.aborted || fail(error),
    );
  ranges.abort = () => left.abort();
  return ranges;
}

export type OpenPdf = { pdf: PDFDocumentProxy; close: () => void };

/** Opens a document of a device. `onLost` hears when a later part of it can't be had. */
export async function openPdf(
  client: LocalServerClient,
  path: string,
  signal: AbortSignal,
  onLost: (error: unknown) => void,
): Promise<OpenPdf> {
  const [pdfjs, { bytes, total, version }] = await Promise.all([
    loadPdfjs(),
    client.getFileBytes(path, { range: { offset: 0, length: PIECE_BYTES }, signal }),
  ]);
  signal.throwIfAborted();
  if (total === 0) throw new EmptyFileError(path);
  const isWhole = total !== undefined && bytes.length >= total;
  const lost = Promise.withResolvers<never>();
  const fail = (error: unknown) => {
    lost.reject(error);
    onLost(error);
  };
  lost.promise.catch(() => {});
  const source = isWhole
    ? { data: bytes }
    : total === undefined
      ? { data: await readWholeFile(client, path, { most: LARGEST_WHOLE, signal }) }
      : { range: deviceRanges(pdfjs, client, path, { bytes, total, version }, fail) };
  const task = pdfjs.getDocument({
    ...source,
    rangeChunkSize: PIECE_BYTES,
    // Only what is looked at is fetched.
    disableAutoFetch: true,
    disableStream: true,
    cMapUrl: resources("cmaps"),
    standardFontDataUrl: resources("standard_fonts"),
    wasmUrl: resources("wasm"),
    iccUrl: resources("iccs"),
  });
  const close = () => void task.destroy();
  signal.addEventListener("abort", close, { once: true });
  const pdf = await Promise.race([task.promise, lost.promise]);
  return { pdf, close };
}
