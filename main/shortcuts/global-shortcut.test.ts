import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { fillDisk } from "#test/support/fill-disk.ts";
import { hostForTest } from "#test/support/host.ts";
import { toAccelerator } from "./global-shortcut.ts";

test.each([
  [{ code: "KeyK" }, null],
  [{ code: "ArrowUp", primary: true }, null],
  [{ code: "constructor", primary: true }, null],
  [{ code: "Digit7", alt: true }, "Alt+7"],
  [{ code: "Comma", primary: true }, "CommandOrControl+,"],
  [{ code: "KeyK", shift: true, control: true, primary: true }, "CommandOrControl+Control+Shift+K"],
])("%o is %s", (binding, accelerator) => expect(toAccelerator(binding)).toBe(accelerator));

test("one shortcut is registered at a time, and it is the last one that could be stored", async () => {
  const { open, host, asked, folder } = hostForTest({ platform: "win32" });
  host.main.open();
  const shortcuts = (await open()).shortcuts;
  const set = async (binding: unknown) => {
    const answer = await shortcuts?.setGlobalShortcut?.(binding);
    return answer?.error ?? answer?.binding?.code ?? null;
  };
  const path = join(folder, "global-shortcut.json");
  const started = await shortcuts?.getGlobalShortcut?.();
  // Whatever stands in the file's place gives way.
  rmSync(path);
  mkdirSync(path);
  const both = await Promise.all([set({ code: "KeyA", alt: true }), set({ code: "KeyB", alt: true })]);
  const refused = [await set("KeyC"), await set({ code: "KeyC" }), await set({ code: "KeyC", alt: true, shift: 1 })];
  const kept = [path, `${path}.bak`].map((stored) => readFileSync(stored, "utf8"));
  renameSync(folder, `${folder} away`);
  writeFileSync(folder, "no folder");
  const unsaved = await set({ code: "KeyC", alt: true });
  rmSync(folder);
  renameSync(`${folder} away`, folder);
  const registered = new Set<unknown>();
  for (const { what, value } of asked) {
    if (what === "register shortcut") registered.add((value as { accelerator: string }).accelerator);
    if (what === "release shortcut") registered.delete(value);
  }
  expect({ started: started?.code, both, refused, kept, unsaved, registered: [...registered] }).toEqual({
    started: "KeyK",
    both: ["KeyA", "KeyB"],
    refused: ["invalid", "invalid", "invalid"],
    kept: ['{"binding":{"code":"KeyB","alt":true}}', '{"binding":{"code":"KeyA","alt":true}}'],
    unsaved: "persist-failed",
    registered: ["Alt+B"],
  });
});

test("keys that were chosen before work also when the disk is full at the start", async () => {
  const { folder } = hostForTest();
  writeFileSync(join(folder, "global-shortcut.json"), '{"binding":{"code":"KeyB","alt":true}}');
  fillDisk();
  const { open } = hostForTest({ platform: "win32", folder });
  expect((await (await open()).shortcuts?.getGlobalShortcut?.())?.code).toBe("KeyB");
});

test.each([
  ['{"binding":null}', null],
  ['{"binding":{"code":"Space","primary":true,"shift":true}}', "KeyK"],
  ["damaged", "KeyK"],
  ["damaged", "KeyB", '{"binding":{"code":"KeyB","alt":true}}'],
])("stored as %s, it starts as %s", async (stored, code, backup?: string) => {
  const { folder } = hostForTest();
  writeFileSync(join(folder, "global-shortcut.json"), stored);
  if (backup) writeFileSync(join(folder, "global-shortcut.json.bak"), backup);
  const { open } = hostForTest({ platform: "darwin", folder });
  expect((await (await open()).shortcuts?.getGlobalShortcut?.())?.code ?? null).toBe(code);
});
