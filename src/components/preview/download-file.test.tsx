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
  // Nobody has signed in, so the task center takes nothing, and the user names the file instead.
  const folder = temporaryFolder();
  const target = join(folder, "saved.txt");
  answers.folder.push(folder, folder);
  answers.save.push(target);
  expect(await downloadFile(client, path, "a.txt")).toEqual({ ok: true });
  expect(await readFile(target, "utf8")).toBe("notes");

  desktop.accountSession?.is?.({ state: "active", ownerId: "robin", sessionEpoch: 1 });
  expect(await downloadFile(client, path, "Notes, may 4/5.txt")).toEqual({ ok: true, queued: true });
  const read = () => readFile(join(folder, "Notes, may 4_5.txt"), "utf8").catch(() => undefined);
  await expect.poll(read).toBe("notes");
});
