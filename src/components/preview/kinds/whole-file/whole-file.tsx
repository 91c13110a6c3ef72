import { type ReactNode, useEffect, useState } from "react";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { UnsupportedPreview } from "../../unsupported-preview.tsx";
import type { KindInputs } from "../kind-inputs.ts";
import { FileChangedError } from "../reading/windowed-reader.ts";
import { DamagedFileError, EmptyFileError, FileTooLargeError } from "./file-errors.ts";
import { readWholeFile } from "./read-whole-file.ts";

export type WholeFileFailure =
  | "missing"
  | "changed"
  | "failed"
  | "empty"
  | "unreadable"
  | "locked"
  | "damaged"
  | "tooLarge";

/** Office programs wrote all of their documents so before 2007. They are whole, only of another kind. */
const isOldOffice = ([first, second]: Uint8Array) => first === 0xd0 && second === 0xcf;
/** Newer ones stand in an old one, below this name, once they have a password. */
const PACKAGE = Array.from("EncryptedPackage", (letter) => letter.charCodeAt(0));
/** Names are at the beginning of entries, two bytes for each letter. */
const ENTRY_BYTES = 128;
function hasPassword(bytes: Uint8Array): boolean {
  for (let entry = 0; entry < bytes.length; entry += ENTRY_BYTES)
    if (PACKAGE.every((letter, at) => bytes[entry + 2 * at] === letter)) return true;
  return false;
}

export function failureOf(error: unknown): WholeFileFailure {
  if (error instanceof FileChangedError) return "changed";
  if (error instanceof EmptyFileError) return "empty";
  if (error instanceof LocalServerError)
    return error.httpStatus === 404 ? "missing" : error.httpStatus === 413 ? "tooLarge" : "failed";
  return error instanceof FileTooLargeError ? "tooLarge" : "failed";
}

/** Why a file that is there couldn't be opened. */
function openingFailureOf(error: unknown, bytes: { isOld: boolean; isLocked: boolean }): WholeFileFailure {
  if (error instanceof FileTooLargeError) return "tooLarge";
  if (bytes.isOld) return bytes.isLocked ? "locked" : "unreadable";
  return error instanceof DamagedFileError ? "damaged" : "unreadable";
}

type Loaded<Content> = { attempt: object; content?: Content; failure?: WholeFileFailure };

/**
 * Reads all of a file and makes something of it. `open` fails for what isn't such a file, which is then offered as a
 * download.
 */
export function useWholeFile<Content>(
  { client, path }: KindInputs,
  most: number,
  open: (bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal) => Content | Promise<Content>,
) {
  const [attempt, setAttempt] = useState({});
  const [loaded, setLoaded] = useState<Loaded<Content>>({ attempt });
  const [progress, setProgress] = useState(0);
  useEffect(() => {
    const left = new AbortController();
    const { signal } = left;
    const load = async (): Promise<Loaded<Content>> => {
      let bytes: Uint8Array<ArrayBuffer>;
      try {
        bytes = await readWholeFile(client, path, { most, signal, onProgress: setProgress });
      } catch (error) {
        if (!signal.aborted) console.warn("[preview] a file can't be read", error);
        return { attempt, failure: failureOf(error) };
      }
      // Whoever opens it may take the bytes away.
      const isOld = isOldOffice(bytes);
      const isLocked = isOld && hasPassword(bytes);
      try {
        return { attempt, content: await open(bytes, signal) };
      } catch (error) {
        if (!signal.aborted) console.warn("[preview] a file can't be opened", error);
        return { attempt, failure: openingFailureOf(error, { isOld, isLocked }) };
      }
    };
    void load().then((result) => !signal.aborted && setLoaded(result));
    return () => left.abort();
  }, [client, path, most, open, attempt]);
  const { content, failure } = loaded.attempt === attempt ? loaded : {};
  return { content, failure, progress, tryAgain: () => setAttempt({}) };
}

type WholeFileStateProps = {
  file: KindInputs;
  failure: WholeFileFailure | undefined;
  progress: number;
  onRetry: () => void;
};

/** What stands in place of a file that is still read, or can't be. */
export function WholeFileState({ file, failure, progress, onRetry }: WholeFileStateProps): ReactNode {
  const { t } = useTranslation();
  if (failure === "unreadable") return <UnsupportedPreview {...file} />;
  if (failure === "locked" || failure === "damaged" || failure === "tooLarge")
    return <UnsupportedPreview {...file} reason={failure} />;
  if (failure === "empty") return <p className="px-6 py-5 text-secondary">{t("preview.empty")}</p>;
  if (failure) {
    const message =
      failure === "missing" ? t("preview.missing") : failure === "changed" ? t("preview.changed") : undefined;
    return <DataUnavailableState className="h-full" availability="failed" message={message} onAction={onRetry} />;
  }
  return (
    <div className="px-6 py-5">
      {progress > 0 ? (
        <Progress value={progress} ariaLabel={t("loading")} className="mx-auto mt-20 max-w-60" />
      ) : (
        <SkeletonText lines={8} className="max-w-160" />
      )}
    </div>
  );
}
