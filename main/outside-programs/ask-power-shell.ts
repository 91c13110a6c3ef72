import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { systemProgram } from "#platform/windows/without-window.ts";

/**
 * What a script of ours prints in Windows' own PowerShell. That reads its input to the end before it ends itself, and
 * would wait for ever for one that nobody closes. Below a newer PowerShell it would look for its commands in the modules
 * of that one, and find none that it can load.
 */
export async function askPowerShell(script: string, timeout: number, env = process.env): Promise<string> {
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  const asked = promisify(execFile)(
    systemProgram("WindowsPowerShell\\v1.0\\powershell.exe"),
    ["-NoLogo", "-NoProfile", "-NonInteractive", "-EncodedCommand", encoded],
    { timeout, env: { ...env, PSModulePath: undefined }, maxBuffer: 1_048_576, windowsHide: true },
  );
  asked.child.stdin?.end();
  return (await asked).stdout.replace(/^\uFEFF/, "");
}
