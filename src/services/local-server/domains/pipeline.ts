import {
  count,
  filledText,
  flag,
  list,
  mapped,
  optional,
  or,
  record,
  wordOf,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { call, domain, path } from "../device-call.ts";
import { LocalTransportError } from "../errors.ts";
import { localTransportFailureKind } from "../failures/kinds.ts";
import { httpStatusOf } from "../missing-route.ts";
import { recordOrEmpty, trimmedText } from "./readers.ts";

/** How the device names what it does with its files by itself. No device has told these words yet. */
export const PIPELINES = ["thumbnail", "ocr", "vision", "document"] as const;
export type PipelineKey = (typeof PIPELINES)[number];

const wireFile = record({
  path: trimmedText(8192),
  name: optional(filledText(1024)),
  status: or(wordOf("pending", "processing", "done", "failed"), "unknown" as const),
  reason: optional(trimmedText(4096)),
  at: or(count, 0),
  retryable: optional(flag),
});

const file = mapped(wireFile, ({ name, reason, retryable, ...rest }) => {
  const hasFailed = rest.status === "failed";
  return {
    ...rest,
    name: name ?? rest.path.split("/").findLast(Boolean) ?? rest.path,
    ...(hasFailed && reason !== undefined && { reason }),
    ...(retryable !== undefined && { retryable: hasFailed && retryable }),
  };
});
/** A file that the device works on, or has worked on. */
export type PipelineFile = ReadBy<typeof file>;

const counts = record({ pending: count, done: count, failed: count, retryable: optional(count) });

const filesAnswer = record({
  key: optional(filledText(256)),
  enabled: (value) => value !== false,
  retry_supported: optional(flag),
  retain_limit: optional((value) => (count(value) ? (value as number) : undefined)),
  counts: optional(counts),
  files: or(list(file), []),
});
const retryAnswer = record({
  key: optional(filledText(256)),
  submitted: or(count, 0),
  skipped: or(count, 0),
  failed: or(count, 0),
  truncated: (value) => value === true,
});

/** The answer's own key, or the one that was asked for. */
const keyed =
  <T extends { key?: string }>(answer: Reader<T>) =>
  (data: unknown, requestedKey: string): T & { key: string } => {
    const read = answer(recordOrEmpty(data)) as T;
    return { ...read, key: read.key ?? requestedKey };
  };

export const decodePipelineFilesResult = keyed(filesAnswer);
export const decodePipelineRetryResult = keyed(retryAnswer);
export type PipelineFilesResult = ReturnType<typeof decodePipelineFilesResult>;
export type PipelineRetryResult = ReturnType<typeof decodePipelineRetryResult>;

/** Part of the files may already be on their way again: look before asking once more. */
export const pipelineRetryMayHavePartlySubmitted = (error: unknown): boolean =>
  [502, 504].includes(httpStatusOf(error) ?? 0) ||
  localTransportFailureKind(error) === "timeout" ||
  (error instanceof LocalTransportError && error.requestMayHaveReachedServer);

/** What the device makes of its files: thumbnails, texts, faces and more, each a pipeline with a key. */
export const createPipelineDomain = domain({
  listPipelineFiles: (key: string) =>
    call("GET", path`/api/v1/file/pipelines/${key}/files`, { reads: (data) => decodePipelineFilesResult(data, key) }),
  /** Tries all failed files of a pipeline again. */
  retryPipeline: (key: string) =>
    call("POST", path`/api/v1/file/pipelines/${key}/retry`, {
      timeoutMs: 30_000,
      reads: (data) => decodePipelineRetryResult(data, key),
    }),
});
