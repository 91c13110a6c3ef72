import { anything, constant, either, oneOf, optional, record, text } from "../readers.ts";
import { group, local, mainWindow, request } from "./kinds.ts";

export const GENERATED_FORMATS = ["pdf", "png", "md", "txt"] as const;
export type GeneratedFormat = (typeof GENERATED_FORMATS)[number];

const notSaved = either(
  record({ ok: constant(false), canceled: constant(true) }),
  record({
    ok: constant(false),
    error: oneOf("untrusted_sender", "invalid_request", "too_large", "invalid_content", "save_failed"),
  }),
);
const saved = { ok: constant(true), path: text(), filename: text() };
const refused = { ok: false, error: "untrusted_sender" } as const;

/** Files that a page made itself, saved where the user wants them. The host says what is wrong with one. */
export const producedFileCalls = group("", {
  /** With `format`, `basename` (without ending) and `bytes`. */
  saveGeneratedFile: request({
    accepts: optional(anything),
    answers: either(record({ ...saved, format: oneOf(...GENERATED_FORMATS), mimeType: text(64) }), notSaved),
    refused,
    from: mainWindow,
  }),
  supportsGeneratedFileFormat: local({
    make: () => (format: string) => (GENERATED_FORMATS as readonly string[]).includes(format),
    to: mainWindow,
  }),
  /** With `filename`, which ends in ".zip", and `bytes`. */
  saveDataExport: request({
    accepts: optional(anything),
    answers: either(record(saved), notSaved),
    refused,
    from: mainWindow,
  }),
});
