import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gatewaySettings } from "#shared/cloud-addresses.ts";
import { STARTER_SETTING, starterOf } from "#shared/starter.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import { wholeStart } from "./starter.ts";

test("a link starts the application with the cloud that it had, and without anybody's secrets", async () => {
  const folder = temporaryFolder();
  const [script, heard] = [join(folder, "start.mjs"), join(folder, "heard.json")];
  writeFileSync(
    script,
    `import { writeFileSync, renameSync } from "node:fs";
     const { MORVANE_CLOUD_GATEWAY_CN: cloud, MORVANE_SOME_KEY: key } = process.env;
     writeFileSync(${JSON.stringify(`${heard}.part`)}, JSON.stringify([process.argv.slice(2), cloud, key]));
     renameSync(${JSON.stringify(`${heard}.part`)}, ${JSON.stringify(heard)});`,
  );
  const log = () => {};
  const cloud = gatewaySettings({ CN: "https://cn.example", Global: "https://global.example" });
  const start = (settings: Record<string, string>) =>
    wholeStart({ folder, settings, arguments: ["--other", "morvane-tolv://back?state=1"], log });

  expect(start({})).toBeUndefined();
  const environment = { ...cloud, MORVANE_SOME_KEY: "secret" };
  expect(start({ ...environment, [STARTER_SETTING]: starterOf(script, environment) })).toBeUndefined();
  expect(start(cloud)).toBeUndefined();
  start({})?.();
  const read = () => {
    try {
      return JSON.parse(readFileSync(heard, "utf8")) as unknown;
    } catch {
      return undefined;
    }
  };
  await until(() => read() !== undefined);
  expect(read()).toEqual([["morvane-tolv://back?state=1"], "https://cn.example", null]);
  expect(readFileSync(join(folder, "starter.json"), "utf8")).not.toContain("secret");
});
