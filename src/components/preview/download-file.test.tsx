import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { devicePageForTest } from "#test/support/device-page.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { downloadFile } from "./download-file.ts";

test.each(["/a+b & 会议.txt", "//a+b & 会议.txt/"])("a file is saved however its path is written: %s", async (path) => {
  const { files, device, client } = await clientForTest();
  await writeFile(join(files, "a+b & 会议.txt"), "notes");
  const { desktop, answers } = await devicePageForTest();
  const { sn, host, port } = device;
  await desktop.deviceConnections?.syncBindings?.(0, 1, [
    { sn, shape: "device", addresses: [{ host, port }], peerId: null },
  ]);
  const target = join(temporaryFolder(), "saved.txt");
  answers.save.push(target);
  expect(await downloadFile(client, path, "a.txt")).toEqual({ ok: true });
  expect(await readFile(target, "utf8")).toBe("notes");
});
