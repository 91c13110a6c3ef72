import { useCallback, useEffect, useState } from "react";
import { LocalServerError } from "#src/services/local-server/index.ts";
import type { KindInputs } from "../kind-inputs.ts";
import { createWindowedTextReader, FileChangedError } from "./windowed-reader.ts";

/** What has been read of a file so far. */
export type WindowedSource = {
  /** In the order of the file. */
  windows: readonly string[];
  complete: boolean;
  /** The device gives only the beginning of this file. */
  truncated: boolean;
  loadedBytes: number;
};

export type ReadFailure = "missing" | "changed" | "failed";

export type WindowedRead = {
  /** Absent until the first window is there. */
  source: WindowedSource | undefined;
  pending: boolean;
  failure: ReadFailure | undefined;
  /** Nothing more comes. */
  hasEnded: boolean;
  /** Reads the next window, or once more the one that failed. */
  readOn: () => void;
  /** Forgets all, and reads the file as it is now. */
  readAgain: () => void;
};

function failureOf(error: unknown): ReadFailure {
  if (error instanceof FileChangedError) return "changed";
  console.warn("[preview] a file can't be read", error);
  return error instanceof LocalServerError && error.httpStatus === 404 ? "missing" : "failed";
}

/** Old Macs ended lines by another sign. Only the last one here may belong to a line end that goes on in the next window. */
const withLines = (text: string): string => (text.includes("\n") ? text : text.replaceAll(/\r(?!$)/g, "\n"));

/** Reads a file window by window, as far as it was asked for. */
export function useWindowedSource(
  { client, path, size }: Pick<KindInputs, "client" | "path" | "size">,
  windowBytes?: number,
): WindowedRead {
  const start = () => ({ reader: createWindowedTextReader(client, path, size, windowBytes) });
  const [{ reader }, setReader] = useState(start);
  const [source, setSource] = useState<WindowedSource>();
  const [failure, setFailure] = useState<ReadFailure>();
  /** A new record for each time that more was asked for. */
  const [asked, ask] = useState<object | undefined>({});

  useEffect(() => {
    if (!asked) return undefined;
    const left = new AbortController();
    const read = async () => {
      try {
        const { text, ...read } = await reader.next(left.signal);
        setSource((known) => ({ ...read, windows: [...(known?.windows ?? []), withLines(text)] }));
      } catch (error) {
        if (left.signal.aborted) return;
        setFailure(failureOf(error));
      }
      ask(undefined);
    };
    void read();
    return () => left.abort();
  }, [reader, asked]);

  const readOn = useCallback(() => {
    setFailure(undefined);
    ask((under) => under ?? {});
  }, []);
  const readAgain = () => {
    setReader(start());
    setSource(undefined);
    setFailure(undefined);
    ask({});
  };
  const hasEnded = source !== undefined && (source.complete || source.truncated);
  return { source, pending: asked !== undefined, failure, hasEnded, readOn, readAgain };
}
