import { spawn } from "node:child_process";
import { win32 } from "node:path";
import { inPlainLetters } from "#platform/windows/without-window.ts";
import { Refusal } from "../answers.ts";
import type { Launch, ShellTaskExit } from "./task-host.ts";

const PASSED_ON = new Set(
  [
    "systemroot windir path pathext temp tmp userprofile appdata localappdata homedrive homepath programfiles",
    "programfiles(x86) programw6432 commonprogramfiles os",
  ].flatMap((names) => names.split(" ")),
);

export const powerShellEnvironment = (all: Readonly<Record<string, string | undefined>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(all).filter(
      (entry): entry is [string, string] => PASSED_ON.has(entry[0].toLowerCase()) && typeof entry[1] === "string",
    ),
  );

/** Agents take the first line on stderr, at which the script stops, for a failure of the program. It stands in single quotes. */
const REDIRECTED =
  "The script stopped here: redirected by 2>&1, what a program writes to stderr counts as an error. Leave out 2>&1, as stderr is returned anyway, or set $ErrorActionPreference = ''Continue'' first.";

/** The script is never source of what surrounds it, only data in it. */
export function encodedPowerShellScript(script: string): string {
  const data = Buffer.from(script).toString("base64");
  const wrapper = [
    "$ErrorActionPreference = 'Stop'",
    "[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false",
    "$OutputEncoding = [Console]::OutputEncoding",
    "$global:LASTEXITCODE = 0",
    "try {",
    // Rows of a table wait for further ones, and `exit` would drop them: their output has to end before it.
    `  & ([ScriptBlock]::Create([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${data}')))) | Out-Default`,
    "  if (-not $?) { exit 1 }",
    "  exit $global:LASTEXITCODE }",
    `catch { [Console]::Error.WriteLine($_.ToString()); if ($_.FullyQualifiedErrorId -like 'NativeCommandError*') { [Console]::Error.WriteLine('${REDIRECTED}') }; exit 1 }`,
  ].join("\n");
  return Buffer.from(wrapper, "utf16le").toString("base64");
}

/** As options, a long script wouldn't fit. PowerShell itself reads what is passed in, and hands it on by this name. */
const GIVEN = "(@($input) -join '') -replace '^[^{]*'";

/** Tables are as wide as this, which else cut off long paths. The more columns, the more blanks it costs. */
const COLUMNS = 512;

/** Runs the script. It stands between quotation marks, and so has none. */
const RUNNER = [
  "$ErrorActionPreference = 'Stop'",
  `$__given = ${GIVEN} | ConvertFrom-Json`,
  `& { try { $size = $Host.UI.RawUI.BufferSize; $size.Width = ${COLUMNS}; $Host.UI.RawUI.BufferSize = $size } catch {} }`,
  "Set-Location -LiteralPath $__given.cwd",
  "& ([ScriptBlock]::Create([Text.Encoding]::Unicode.GetString([Convert]::FromBase64String($__given.encoded_command))))",
].join("\n");

const OPTIONS = ["-NoLogo", "-NoProfile", "-NonInteractive", "-OutputFormat", "Text", "-Command"];

/**
 * Starts another PowerShell, and gives it the script once a job holds it. Whoever ends this process also ends, by that job,
 * all that the script has begun; what a script leaves behind at its own end lives on. This process isn't in the job itself:
 * Node ends all that it has started as soon as it ends, and what is in both jobs can't leave Node's.
 */
const WINDOWS_POWERSHELL_SUPERVISOR = [
  "$ErrorActionPreference = 'Stop'",
  "[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false",
  `$given = ${GIVEN}`,
  `Add-Type -TypeDefinition 'using System; using System.Runtime.InteropServices; public static class TaskJob {
[DllImport("kernel32.dll")] static extern IntPtr CreateJobObject(IntPtr a, string n);
[DllImport("kernel32.dll")] static extern bool SetInformationJobObject(IntPtr j, int c, IntPtr i, uint l);
[DllImport("kernel32.dll")] static extern bool AssignProcessToJobObject(IntPtr j, IntPtr p);
static readonly IntPtr job = CreateJobObject(IntPtr.Zero, null);
static bool EndsAll(bool yes) { int l = IntPtr.Size == 8 ? 144 : 112; IntPtr i = Marshal.AllocHGlobal(l);
for (int k = 0; k < l; k++) Marshal.WriteByte(i, k, 0); Marshal.WriteInt32(i, 16, yes ? 0x2000 : 0);
return SetInformationJobObject(job, 9, i, (uint)l); }
public static void Hold(IntPtr p) { if (!EndsAll(true) || !AssignProcessToJobObject(job, p)) throw new Exception("no job"); }
public static void LetGo() { EndsAll(false); } }'`,
  "$start = New-Object Diagnostics.ProcessStartInfo ($PSHOME + '\\powershell.exe')",
  `$start.Arguments = '${OPTIONS.join(" ")} "${RUNNER.replaceAll("'", "''")}"'`,
  "$start.UseShellExecute = $false",
  "$start.RedirectStandardInput = $true",
  "$runner = [Diagnostics.Process]::Start($start)",
  "[TaskJob]::Hold($runner.Handle)",
  "$runner.StandardInput.Write($given)",
  "$runner.StandardInput.Close()",
  "$runner.WaitForExit()",
  "[TaskJob]::LetGo()",
  "exit $runner.ExitCode",
].join("\n");

/** After its end, for what it has said already. */
const LAST_WORDS_MS = 1000;

export const launchWindowsPowerShell =
  (system: string, variables: Readonly<Record<string, string | undefined>>): Launch =>
  ({ script, cwd }, onOutput) => {
    if (system !== "win32") throw new Refusal("pc_powershell_windows_required", "scripts don't run here");
    const env = powerShellEnvironment(variables);
    const root = Object.entries(env).find(([name]) => name.toLowerCase() === "systemroot")?.[1];
    if (!root || !win32.isAbsolute(root))
      throw new Refusal("pc_powershell_systemroot_missing", "Windows doesn't say where it is");
    const program = win32.join(root, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
    const child = spawn(program, [...OPTIONS, WINDOWS_POWERSHELL_SUPERVISOR], { cwd, env, windowsHide: true });
    child.stdout.on("data", (bytes: Buffer) => onOutput("stdout", bytes));
    child.stderr.on("data", (bytes: Buffer) => onOutput("stderr", bytes));
    child.stdin.on("error", () => {});
    child.stdin.end(inPlainLetters(JSON.stringify({ encoded_command: encodedPowerShellScript(script), cwd })));
    const closed = new Promise<ShellTaskExit>((resolve, reject) => {
      child.once("error", reject);
      // What the script leaves behind may hold its output for as long as it lives.
      child.once("exit", () => {
        const lastWords = setTimeout(() => [child.stdout, child.stderr].map((end) => end.destroy()), LAST_WORDS_MS);
        child.once("close", () => clearTimeout(lastWords));
      });
      child.once("close", (exitCode) => resolve({ exitCode }));
    });
    return { closed, stop: () => void child.kill() };
  };
