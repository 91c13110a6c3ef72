import {
  getDocument,
  GlobalWorkerOptions,
  PDFDataRangeTransport,
  type PDFDocumentLoadingTask,
  type PDFDocumentProxy,
} from "pdfjs-dist";
// oxlint-disable-next-line import/default -- the bundler makes it
import workerAddress from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileChangedError } from "../reading/windowed-reader.ts";
import { EmptyFileError, readWholeFile } from "../whole-file/read-whole-file.ts";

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
class DeviceRanges extends PDFDataRangeTransport {
  readonly #client: LocalServerClient;
  readonly #path: string;
  readonly #version: string | undefined;
  readonly #fail: (error: unknown) => void;
  readonly #left = new AbortController();

  constructor(
    client: LocalServerClient,
    path: string,
    first: { bytes: Uint8Array; total: number; version: string | undefined },
    fail: (error: unknown) => void,
  ) {
    super(first.total, first.bytes);
    this.#client = client;
    this.#path = path;
    this.#version = first.version;
    this.#fail = fail;
  }

  override requestDataRange(begin: number, end: number): void {
    this.#read(begin, end).then(
      (bytes) => this.#left.signal.aborted || this.onDataRange(begin, bytes),
      (error: unknown) => this.#left.signal.aborted || this.#fail(error),
    );
  }

  override abort(): void {
    this.#left.abort();
  }

  async #read(offset: number, end: number): Promise<Uint8Array> {
    const { signal } = this.#left;
    for (let tries = 1; ; tries++) {
      try {
        const range = { offset, length: end - offset };
        const { bytes, total, version } = await this.#client.getFileBytes(this.#path, { range, signal });
        if (version !== this.#version || total !== this.length) throw new FileChangedError(this.#path);
        return bytes;
      } catch (error) {
        if (signal.aborted || error instanceof FileChangedError || tries === MOST_TRIES) throw error;
      }
    }
  }
}

export type OpenPdf = { pdf: PDFDocumentProxy; close: () => void };

/** Opens a document of a device. `onLost` hears when a later part of it can't be had. */
export async function openPdf(
  client: LocalServerClient,
  path: string,
  signal: AbortSignal,
  onLost: (error: unknown) => void,
): Promise<OpenPdf> {
  GlobalWorkerOptions.workerSrc = workerAddress;
  const { bytes, total, version } = await client.getFileBytes(path, {
    range: { offset: 0, length: PIECE_BYTES },
    signal,
  });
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
      : { range: new DeviceRanges(client, path, { bytes, total, version }, fail) };
  const task: PDFDocumentLoadingTask = getDocument({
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
