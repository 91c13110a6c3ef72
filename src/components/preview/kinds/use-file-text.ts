import { useCallback, useEffect, useState } from "react";
import { type FileWindowReport, LocalServerError } from "#src/services/local-server/index.ts";
import type { KindInputs } from "./kind-inputs.ts";

type Read = {
  text: string;
  /** Where in the file the next piece begins. */
  next: number;
  isWhole: boolean;
  /** The device gives only the beginning of this file. */
  isCut: boolean;
};
const UNREAD: Read = { text: "", next: 0, isWhole: false, isCut: false };

export type FileText = Read & {
  failure: "missing" | "failed" | undefined;
  /** Reads the next piece, or once more the one that failed. */
  readOn: () => void;
};

/** The text of a file, from its beginning as far as it was asked for: long files come piece by piece. */
export function useFileText({ client, path }: Pick<KindInputs, "client" | "path">, pieceBytes: number): FileText {
  const [read, setRead] = useState(UNREAD);
  const [failure, setFailure] = useState<FileText["failure"]>();
  const [wanted, setWanted] = useState({ from: 0 });

  useEffect(() => {
    const left = new AbortController();
    let report: FileWindowReport | undefined;
    const options = {
      range: { offset: wanted.from, length: pieceBytes },
      signal: left.signal,
      onRange: (given: FileWindowReport) => (report = given),
    };
    const take = (piece: string) => {
      const isCut = Boolean(report?.rangeIgnored && !report.complete);
      const isWhole = !report || report.complete || isCut;
      const next = report?.nextOffset ?? 0;
      // Over another way to the device, the last piece comes a second time.
      setRead((known) =>
        known.isWhole || known.next !== wanted.from ? known : { text: known.text + piece, next, isWhole, isCut },
      );
    };
    const fail = (error: unknown) => {
      console.warn("[preview] a file can't be read", error);
      setFailure(error instanceof LocalServerError && error.httpStatus === 404 ? "missing" : "failed");
    };
    client.getFileContent(path, options).then(
      (piece) => !left.signal.aborted && take(piece),
      (error: unknown) => !left.signal.aborted && fail(error),
    );
    return () => left.abort();
  }, [client, path, pieceBytes, wanted]);

  const readOn = useCallback(() => {
    setFailure(undefined);
    // A new record each time, so that a piece that failed is asked for again.
    setWanted({ from: read.next });
  }, [read.next]);
  return { ...read, failure, readOn };
}
