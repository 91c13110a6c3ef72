import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { launchWindowsPowerShell } from "./power-shell.ts";

/** What stands in its place says its input again, and leaves a program behind that holds the output. */
const standIn = `#!/bin/sh
cat
env | grep -c SECRET >&2
sleep 300 &
echo $! > left
exit 3
`;

test.skipIf(process.platform === "win32")(
  "PowerShell gets the longest script as it was written and nothing of this application, and ends with what it leaves behind",
  async () => {
    const cwd = temporaryFolder();
    // Here the whole path is the name of a program.
    writeFileSync(join(cwd, String.raw`C:\Windows\System32\WindowsPowerShell\v1.0\powershell.exe`), standIn, {
      mode: 0o755,
    });
    const variables = { PATH: `${cwd}:${process.env["PATH"]}`, SystemRoot: String.raw`C:\Windows`, SECRET: "ours" };
    const line = "echo 'a “b” ’c’' \"d\" $HOME `n é 🦊\n";
    const script = line.repeat(Math.floor(16_384 / Buffer.byteLength(line)));
    const said = { stdout: "", stderr: "" };
    const request = { task_id: "", session_id: "", script, cwd, timeout_ms: 1000, expires_at: 0 };
    const { closed } = launchWindowsPowerShell("win32", variables)(request, (stream, bytes) => {
      said[stream] += Buffer.from(bytes).toString("latin1");
    });
    expect(await closed).toEqual({ exitCode: 3 });
    const left = Number(readFileSync(join(cwd, "left"), "utf8"));
    onTestFinished(() => void process.kill(left));
    expect(process.kill(left, 0)).toBe(true);

    const given = JSON.parse(said.stdout) as { encoded_command: string; cwd: string };
    const wrapper = Buffer.from(given.encoded_command, "base64").toString("utf16le");
    const [, data = ""] = /FromBase64String\('([^']+)'\)/.exec(wrapper) ?? [];
    expect([Buffer.from(data, "base64").toString(), given.cwd, said.stderr]).toEqual([script, cwd, "0\n"]);
  },
);
