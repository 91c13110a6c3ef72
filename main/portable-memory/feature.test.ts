import { globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { transferPage } from "#test/support/transfer-page.ts";
import { until } from "#test/support/until.ts";
import { accountDir, dayPaths, memoryRoot } from "./journal/places.ts";

const DAY = "2024-05-01";

test("notes that are deleted one after the other go from the device at once", async () => {
  const { home, session, folder, desktop } = await transferPage();
  const memory = desktop.portableMemory!;
  const notes = ["the first", "the second", "the third"];
  const { journal } = dayPaths(accountDir(memoryRoot(folder), "robin"), DAY)!;
  const ts = new Date(`${DAY}T12:00:00`).getTime();
  const lines = notes.map((text, at) =>
    JSON.stringify({ seq: at + 1, ts, type: "copy", app: "Mail", title: "", text, device_mono: 0 }),
  );
  await memory.resumeForAccount!("robin");
  mkdirSync(dirname(journal), { recursive: true });
  writeFileSync(journal, `${lines.join("\n")}\n`);
  const { deviceSn, accessToken: bearer, baseUrl } = session;
  await memory.setBackupTarget!(deviceSn, "robin");
  await memory.setTransport!({ deviceSn, mode: "lan", host: new URL(baseUrl).hostname });
  await memory.setEnabled!(true, "robin");
  expect(await memory.syncNow!({ deviceSn, bearer }, false)).toMatchObject({ ok: true });
  const onDevice = () => {
    const [copy] = globSync(join(home.devices[0]!.files!, "**/daily-trace", `**/${DAY}.md`));
    const text = copy === undefined ? "" : readFileSync(copy, "utf8");
    return notes.filter((note) => text.includes(note));
  };
  expect(onDevice()).toEqual(notes);

  for (const recordId of [1, 2]) {
    const { version } = await memory.getRecordPage!({ date: DAY });
    await memory.deleteRecordGroup!("robin", { date: DAY, recordId, version }, false);
  }
  await until(async () => (await memory.getSnapshot!()).deletionsOwed?.length === 0);
  expect(onDevice()).toEqual(["the third"]);
});

test("all notes of an account that is gone are deleted, also while it signs out, and those of others stay", async () => {
  const { folder, desktop } = await transferPage();
  const memory = desktop.portableMemory!;
  const root = memoryRoot(folder);
  for (const account of ["ann", "robin"]) {
    const { journal } = dayPaths(accountDir(root, account), DAY)!;
    mkdirSync(dirname(journal), { recursive: true });
    writeFileSync(journal, `${JSON.stringify({ seq: 1, ts: 0, type: "copy", app: "Mail", title: "", text: "a" })}\n`);
  }
  await memory.resumeForAccount!("robin");
  await memory.setEnabled!(true, "robin");
  await expect(memory.forgetAccount!("ann")).rejects.toThrow("account-changed");
  await Promise.all([memory.forgetAccount!("robin"), memory.shutdownForLogout!()]);
  expect(readdirSync(join(root, "accounts"))).toEqual(["ann"]);
});
