import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { useRename } from "./use-rename.ts";

test("a name is changed only when the user has changed it, and one that no file can have says why", async () => {
  const { client, files } = await clientForTest();
  const folder = join(files, "data/user");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, " draft.txt"), "");
  const { result } = renderHook(() => useRename({ client, onMutated: () => {} }));
  const rename = async (to?: string) => {
    act(() => result.current.start("/data/user/ draft.txt", false));
    if (to !== undefined) act(() => result.current.field?.onChange(to));
    act(() => result.current.field?.onCommit());
    await waitFor(() => expect(result.current.field?.busy ?? false).toBe(false));
    return result.current.field?.error ?? (await readdir(folder)).join();
  };
  expect(await rename()).toBe(" draft.txt");
  expect(await rename("a/b.txt")).toBe("Your device can’t use this name.");
  // As long as this it is in bytes, not in letters.
  expect(await rename(`${"ж".repeat(130)}.txt`)).toBe("This name is too long.");
  expect(await rename("letter.txt")).toBe("letter.txt");
});
