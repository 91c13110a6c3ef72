import { expect, test } from "vitest";
import { classifyMeetingFailure, classifyMeetingUploadFailure } from "./failure.ts";

const heard = { error: "", error_code: "", audio_path: "/Records/a.webm", transcript_text: "", segments_json: "" };

test.each([
  [{ error_code: "content_blocked" }, "contentBlocked", ""],
  [{ error: "CONTENT_BLOCKED by policy" }, "contentBlocked", ""],
  // Its code says more than the text beside it.
  [{ error_code: "asr", error: "content_blocked" }, "unknown", "retry"],
  [{ error_code: "checksum_mismatch" }, "checksumMismatch", "other sound"],
  [{ audio_path: "" }, "uploadRequired", "other sound"],
  [{ segments_json: '[{"text":"Hello"}]', error: "no speech" }, "summaryFailed", "retry"],
  [{ error: "asr 20000003" }, "noSpeech", ""],
  [{ error: "code=45000131: too long" }, "durationExceeded", "other sound"],
  [{ error: "code=45000151" }, "invalidAudio", "other sound"],
  [{ error: "code=55000031 busy" }, "serviceUnavailable", "retry"],
  [{}, "unknown", "retry"],
])("of a meeting that failed with %o: %s %s", (fields, kind, helps) => {
  const { retryable, replaceAudio, ...failure } = classifyMeetingFailure({ ...heard, ...fields });
  expect([failure.kind, retryable ? "retry" : replaceAudio ? "other sound" : ""]).toEqual([kind, helps]);
});

test("an upload that failed elsewhere always needs its sound", () => {
  const kinds = ["audio_too_long", "client_upload_abandoned", "new_code"].map(classifyMeetingUploadFailure);
  expect(kinds.map(({ kind, replaceAudio }) => [kind, replaceAudio])).toEqual([
    ["durationExceeded", true],
    ["uploadAbandoned", true],
    ["uploadRequired", true],
  ]);
});
