import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { Log, Shell, ShellWindow } from "#platform/shell.ts";
import { GENERATED_FORMATS, type GeneratedFormat, producedFileCalls } from "#shared/bridge/produced-file-calls.ts";
import { isRecord, oneOf } from "#shared/readers.ts";
import { writeAtomic } from "../files/atomic-file.ts";
import type { Feature } from "../host.ts";
import { isPdf, isPlainText, isPng, isZip } from "./file-contents.ts";
import { isSafeExportFilename, isSafeGeneratedBasename } from "./file-names.ts";

const MB = 1024 * 1024;
type Kind = { maxBytes: number; isWhole: (bytes: Uint8Array) => boolean };

const generated: Record<GeneratedFormat, Kind & { mimeType: string }> = {
  pdf: { maxBytes: 100 * MB, isWhole: isPdf, mimeType: "application/pdf" },
  png: { maxBytes: 100 * MB, isWhole: isPng, mimeType: "image/png" },
  md: { maxBytes: 20 * MB, isWhole: isPlainText, mimeType: "text/markdown" },
  txt: { maxBytes: 20 * MB, isWhole: isPlainText, mimeType: "text/plain" },
};
const dataExport: Kind = { maxBytes: 500 * MB, isWhole: isZip };
const readFormat = oneOf(...GENERATED_FORMATS);

const failure = <Word extends string>(error: Word) => ({ ok: false, error }) as const;

/** Saves what pages produce: exports of meetings and of the account's data. */
export const producedFiles: Feature = ({ serve, shell, main, log }) => {
  const isMain = (window: ShellWindow) => window === main.current;
  const saving = { dialogs: shell.dialogs, log };
  serve(producedFileCalls, {
    saveGeneratedFile: async (given, { window }) => {
      if (!isMain(window)) return failure("untrusted_sender");
      const { format: word, basename: name, bytes } = isRecord(given) ? given : {};
      const format = readFormat(word);
      if (!format || !isSafeGeneratedBasename(name) || !(bytes instanceof Uint8Array))
        return failure("invalid_request");
      const { mimeType, ...kind } = generated[format];
      const file = { name: `${name}.${format}`, ending: `.${format}`, bytes, label: "meeting-export" };
      const result = await save(file, kind, window, saving);
      return result.ok ? { ...result, format, mimeType } : result;
    },
    saveDataExport: async (given, { window }) => {
      if (!isMain(window)) return failure("untrusted_sender");
      const { filename: name, bytes } = isRecord(given) ? given : {};
      if (!isSafeExportFilename(name) || !(bytes instanceof Uint8Array)) return failure("invalid_request");
      return save({ name, ending: ".zip", bytes, label: "data-export" }, dataExport, window, saving);
    },
  });
};

type Produced = { name: string; ending: string; bytes: Uint8Array; label: string };

async function save(
  { name, ending, bytes, label }: Produced,
  { maxBytes, isWhole }: Kind,
  parent: ShellWindow,
  { dialogs, log }: { dialogs: Shell["dialogs"]; log: Log },
) {
  if (bytes.length > maxBytes) return failure("too_large");
  if (!isWhole(bytes)) return failure("invalid_content");
  try {
    const path = await choosePlace(name, ending, (offered) => dialogs.save({ name: offered, parent }));
    if (!path) return { ok: false, canceled: true } as const;
    await writeAtomic(path, bytes, label);
    return { ok: true, path, filename: basename(path) } as const;
  } catch (error) {
    log("error", "[files] a produced file couldn't be saved", error);
    return failure("save_failed");
  }
}

/** The user has only agreed to replace the very file that was named. With the ending added it can be another one. */
async function choosePlace(name: string, ending: string, ask: (offered: string) => Promise<string | undefined>) {
  for (let offered = name; ;) {
    const chosen = await ask(offered);
    if (!chosen || chosen.toLowerCase().endsWith(ending)) return chosen;
    if (!existsSync(chosen + ending)) return chosen + ending;
    offered = basename(chosen + ending);
  }
}
