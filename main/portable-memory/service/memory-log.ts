import { appendFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { rename } from "#platform/rename.ts";
import type { Log } from "#platform/shell.ts";
import { InTurn } from "#shared/in-turn.ts";
import { privateFolder } from "../journal/places.ts";

const PM_LOG_MAX_BYTES = 1024 * 1024;

/** What the memory does, without a word of what it holds. Never fails. */
export function memoryLog(file: string, log: Log): (line: string, level?: "info" | "warning") => Promise<void> {
  const turns = new InTurn();
  return (line, level = "warning") => {
    log(level, `[portable-memory] ${line}`);
    const write = async () => {
      const size = await stat(file).then(
        (found) => found.size,
        () => 0,
      );
      if (size > PM_LOG_MAX_BYTES) await rename(file, `${file}.1`);
      await privateFolder(dirname(file));
      await appendFile(file, `${new Date().toISOString()} ${line}\n`, { mode: 0o600 });
    };
    return turns.run("", write).catch(() => {});
  };
}
