import { existsSync } from "node:fs";
import { join } from "node:path";
import { buildSettings } from "../build-settings.ts";

export type Program = { command: string; first: readonly string[] };

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { win32: "windows", darwin: "darwin" };

/** Where an executable of its own may lie; it goes before the script that comes with the application. */
function sidecarBinaryPath(): string {
  const ending = process.platform === "win32" ? ".exe" : "";
  if (buildSettings.packaged) return join(import.meta.dirname, "..", `transfer-sidecar${ending}`);
  const system = SYSTEMS[process.platform] ?? "linux";
  const processor = process.arch === "arm64" ? "arm64" : "amd64";
  return join(process.cwd(), "transfer-sidecar/bin", `morvane-transfer-sidecar-${system}-${processor}${ending}`);
}

/** What moves the bytes: a process of its own. Throws when the application has none. */
export function sidecarProgram(): Program {
  const binary = sidecarBinaryPath();
  if (existsSync(binary)) return { command: binary, first: [] };
  const scripts = ["transfer-sidecar.js", "../../transfer-sidecar/transfer-sidecar.ts"].map((path) =>
    join(import.meta.dirname, path),
  );
  const script = scripts.find((path) => existsSync(path));
  if (!script) throw new Error(`transfer sidecar binary missing: ${binary}（开发环境请先运行 npm run build）`);
  // Otherwise what tens of thousands of small files leave behind takes another 100 MB before it is thrown away.
  const first = ["--disable-warning=ExperimentalWarning", "--max-semi-space-size=8", script];
  return { command: process.execPath, first };
}
