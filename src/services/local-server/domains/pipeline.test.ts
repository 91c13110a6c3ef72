import { expect, test } from "vitest";
import { LocalHttpError, LocalTransportError } from "../errors.ts";
import {
  decodePipelineFilesResult,
  decodePipelineRetryResult,
  pipelineRetryMayHavePartlySubmitted,
} from "./pipeline.ts";

test("the files of a pipeline are read as far as they can be", () => {
  const failed = { path: " /a/b.txt ", status: "failed", reason: " too old ", retryable: true, at: 5 };
  const answer = {
    key: "",
    retain_limit: 0,
    counts: { pending: 1, done: 2 },
    files: [failed, { ...failed, name: "B", status: "done" }, { path: " " }, 5],
  };
  expect(decodePipelineFilesResult(answer, "faces")).toEqual({
    key: "faces",
    enabled: true,
    files: [
      { path: "/a/b.txt", name: "b.txt", status: "failed", reason: "too old", retryable: true, at: 5 },
      { path: "/a/b.txt", name: "B", status: "done", retryable: false, at: 5 },
    ],
  });
  expect(decodePipelineRetryResult(null, "faces")).toEqual({
    key: "faces",
    submitted: 0,
    skipped: 0,
    failed: 0,
    truncated: false,
  });
});

test.each([
  [new LocalHttpError(504), true],
  [new LocalHttpError(500), false],
  [new LocalTransportError("", "connection_refused", "connect", 0, false), false],
  [new LocalTransportError("", "connection_reset", "request", 0, true), true],
])("after %o a part may have been submitted: %s", (error, mayHave) => {
  expect(pipelineRetryMayHavePartlySubmitted(error)).toBe(mayHave);
});
