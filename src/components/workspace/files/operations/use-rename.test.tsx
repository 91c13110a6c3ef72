import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { act, cleanup, render, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { ContextTreeRenameInput } from "../library/tree/rename-input.tsx";
import { useRename } from "./use-rename.ts";

afterEach(cleanup);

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

test("a name that is being written stays, whatever becomes of another one, or of a new folder", async () => {
  const { client, files } = await clientForTest();
  const folder = join(files, "data/user");
  await mkdir(folder, { recursive: true });
  for (const name of ["a.txt", "b.txt"]) await writeFile(join(folder, name), "");
  const ended = vi.fn();
  const { result } = renderHook(() => useRename({ client, onMutated: ended }));
  const write = (path: string, name: string) => {
    act(() => result.current.start(path, false));
    act(() => result.current.field?.onChange(name));
  };
  write("/data/user/a.txt", "first.txt");
  act(() => result.current.field?.onCommit());
  write("/data/user/b.txt", "second.txt");
  await waitFor(() => expect(ended).toHaveBeenCalled());
  act(() => result.current.offer("/data/user/New folder", true));
  expect(result.current.field).toMatchObject({ path: "/data/user/b.txt", value: "second.txt", busy: false });
  act(() => result.current.field?.onCommit());
  await waitFor(() => expect(result.current.field).toBeNull());
  expect((await readdir(folder)).toSorted()).toEqual(["first.txt", "second.txt"]);

  write("/data/user/first.txt", "a/b.txt");
  act(() => result.current.field?.onCommit());
  await waitFor(() => expect(result.current.field?.error).toBeTruthy());
  act(() => result.current.offer("/data/user/New folder", true));
  expect(result.current.field?.path).toBe("/data/user/New folder");
});

test("after a name was refused, all of it is written over, and nothing of what is written then", () => {
  const noop = () => {};
  const field = (value: string, error: string | null) => (
    <ContextTreeRenameInput
      {...{ value, error, isDir: false, busy: false, onChange: noop, onCommit: noop, onCancel: noop }}
    />
  );
  const { container, rerender } = render(field("a/b.txt", null));
  const input = container.querySelector("input")!;
  const chosen = () => input.value.slice(input.selectionStart ?? 0, input.selectionEnd ?? 0);
  input.setSelectionRange(0, 0);
  rerender(field("a/b.txt", "Your device can’t use this name."));
  expect(chosen()).toBe("a/b");
  rerender(field("F.txt", null));
  expect(chosen()).toBe("");
});
