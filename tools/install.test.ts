import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";

test("after an installation was killed, a package with half of its files doesn't pass for installed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "install-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const put = (path: string, content: string | object, mode?: number) =>
    writeFileSync(join(folder, path), typeof content === "string" ? content : JSON.stringify(content), { mode });
  mkdirSync(join(folder, "node_modules/pictures"), { recursive: true });
  put("package-lock.json", { packages: { "node_modules/pictures": { version: "2.0.0" } } });
  put("node_modules/.package-lock.json", {});
  put("node_modules/pictures/package.json", { version: "1.0.0" });
  // The first file of the new version is there when this npm is killed.
  const npm = `#!/bin/sh
echo "$1"
echo '{"version":"2.0.0"}' >node_modules/pictures/package.json
[ "$1" = ci ] || kill -9 $$
`;
  put("npm", npm, 0o755);
  const script = `import { install } from ${JSON.stringify(join(import.meta.dirname, "install.mjs"))};
for (let run = 0; run < 3; run++) console.log(await install(${JSON.stringify(folder)}));`;
  const env = { ...process.env, PATH: `${folder}:${process.env["PATH"]}` };
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script], { env });
  expect(stdout.split("\n")).toEqual(["install", "false", "ci", "true", "true", ""]);
});
