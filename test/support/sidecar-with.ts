import { join } from "node:path";
import { type Program, sidecarProgram } from "#main/transfer-tasks/sidecar-program.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A sidecar that runs this code first. There `dieOnce()` ends its process, and does nothing in the next one. */
export function sidecarWith(code: string): () => Program {
  const mark = join(temporaryFolder(), "died");
  const script = `
    import { existsSync, writeFileSync } from "node:fs";
    const dieOnce = () => {
      if (existsSync(${JSON.stringify(mark)})) return;
      writeFileSync(${JSON.stringify(mark)}, "");
      process.kill(process.pid, "SIGKILL");
    };
    ${code}`;
  const { command, first } = sidecarProgram();
  return () => ({ command, first: ["--import", `data:text/javascript,${encodeURIComponent(script)}`, ...first] });
}
