import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { keepToken } from "#src/services/local-server/auth/device-tokens.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { until } from "#test/support/until.ts";

const DELETE = "DELETE /api/v1/file/delete";

/** A device with one file, which is deleted as often as the test likes. */
async function withFile() {
  const { files, device, world, client } = await clientForTest();
  await writeFile(join(files, "a.txt"), "a");
  const heard: unknown[] = [];
  const hear = (name: string) => (data: unknown) => void heard.push([name, data]);
  const remove = (signal?: AbortSignal) =>
    client.sseRequest(
      "DELETE",
      "/api/v1/file/delete",
      { paths: ["/a.txt"] },
      { onScan: hear("scan"), onProgress: hear("progress"), signal },
    );
  return { device, world, client, heard, remove };
}

test("a long operation tells how far it is, and then its result", async () => {
  const { device, client, heard, remove } = await withFile();
  device.fail(DELETE, "split-data");
  const done = { deleted_files: 1, deleted_size: 1, skipped_files: 0 };
  expect(await remove()).toEqual(done);
  expect(heard).toEqual([
    ["scan", { total_files: 1, total_dirs: 0, total_size: 1 }],
    ["progress", { ...done, current_path: "/a.txt" }],
  ]);
  await expect(client.sseRequest("DELETE", "/api/v1/file/delete", {})).rejects.toMatchObject({ httpStatus: 400 });
  // Not every server on the way says in these words what it passes on.
  const bytes = 'event: done\ndata: {"deleted":2}\n\n';
  device.fail(DELETE, { status: 200, bytes, headers: { "content-type": "Text/Event-Stream" } });
  expect(await remove()).toEqual({ deleted: 2 });
});

test.each([
  ["breaks off", { cutAfter: 40 }, { transportCode: "connection_reset" }],
  ["never begins", "reset", { transportCode: "browser_blocked_or_offline" }],
] as const)("an operation that %s has failed, and may have run", async (_, fault, failure) => {
  const { device, remove } = await withFile();
  device.fail(DELETE, fault);
  await expect(remove()).rejects.toMatchObject({ ...failure, requestMayHaveReachedServer: true });
});

test("a device that falls silent isn't waited for longer than its heartbeat allows", async () => {
  const { device, heard, remove } = await withFile();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  device.fail(DELETE, { silentAfter: 80 });
  const removal = expect(remove()).rejects.toMatchObject({ transportCode: "timeout", stage: "response_body" });
  await until(() => heard.length === 1);
  await vi.advanceTimersByTimeAsync(45_000);
  await removal;
});

test("an operation ends for its caller when it is cancelled, or when the user signs out", async () => {
  const { device, world, remove } = await withFile();
  device.fail(DELETE, { hold: "cancelled" });
  device.fail(DELETE, { hold: "signed out" });
  const cancel = new AbortController();
  const cancelled = remove(cancel.signal);
  await world.holds.held("cancelled");
  cancel.abort();
  await expect(cancelled).rejects.toMatchObject({ name: "AbortError" });
  const late = remove();
  await world.holds.held("signed out");
  localStorage.setItem("morvane_session_epoch", "9");
  world.holds.release("signed out");
  await expect(late).rejects.toBeInstanceOf(SessionBoundaryError);
  localStorage.clear();
});

test("a token that was refused takes none away that somebody has got meanwhile", async () => {
  const { device, world, client, remove } = await withFile();
  const now = client.getAuthToken() ?? "";
  const ends = Date.now() / 1000 + 3600;
  keepToken(device.sn, "of-before", ends);
  device.fail(DELETE, { hold: "sent" });
  const removed = remove();
  await world.holds.held("sent");
  keepToken(device.sn, now, ends);
  world.holds.release("sent");
  await expect(removed).rejects.toMatchObject({ httpStatus: 401 });
  expect(client.getAuthToken()).toBe(now);
});
