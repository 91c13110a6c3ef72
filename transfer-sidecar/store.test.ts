import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test, vi } from "vitest";
import { isDiskFull } from "#shared/disk-full.ts";
import { SIDECAR_STATUS } from "#shared/transfer/sidecar-protocol.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { openStore, type Task } from "./store.ts";

const damages: [string, (whole: Buffer) => Buffer][] = [
  ["isn't a database any more", (whole) => whole.fill(7)],
  ["has lost the page of its tasks", (whole) => whole.fill(7, 4096, 8192)],
  ["has lost its last page", (whole) => whole.fill(7, whole.length - 4096)],
  ["has lost its end", (whole) => whole.subarray(0, 4096)],
];

test.each(damages)("a store that %s is set aside, and a new one begins", (_, damaged) => {
  const folder = temporaryFolder();
  const [path, aside] = ["tasks.db", "tasks.db.damaged"].map((name) => join(folder, name)) as [string, string];
  const open = () => openStore(folder, () => {});
  open().close();
  const content = damaged(readFileSync(path));
  writeFileSync(path, content);
  const store = open();
  onTestFinished(() => store.close());
  expect(store.tasks()).toEqual([]);
  expect(readFileSync(aside).equals(content)).toBe(true);
});

test("a store that another process has is left to it", () => {
  const folder = temporaryFolder();
  const store = openStore(folder, () => {});
  onTestFinished(() => store.close());
  expect(() => openStore(folder, () => {})).toThrow("locked");
  expect(existsSync(join(folder, "tasks.db.damaged"))).toBe(false);
});

const task = (id: string): Omit<Task, "no"> => ({
  id,
  kind: "upload",
  name: id,
  status: SIDECAR_STATUS.Init,
  mode: 0,
  targetPath: "/",
  localDir: "",
  clientRef: id,
  sources: [],
  expanding: false,
  fileCount: 0,
  completeFileCount: 0,
  totalSize: 0,
  doneSize: 0,
  skipCount: 0,
  createdAt: 0,
  updatedAt: 0,
  finishedAt: 0,
  errorCode: "",
  errorPath: "",
  chosen: 1,
  pausedByUser: false,
  retryCount: 0,
  owner: "",
  sourcePaths: [],
});

/** As the database does on a disk without room: the transaction is taken back whole. The result makes room again. */
function fillDiskOfStores(): () => void {
  // oxlint-disable-next-line typescript/unbound-method -- it is called on its own database
  const { exec } = DatabaseSync.prototype;
  const spy = vi.spyOn(DatabaseSync.prototype, "exec").mockImplementation(function (this: DatabaseSync, sql) {
    if (sql !== "COMMIT") return exec.call(this, sql);
    exec.call(this, "ROLLBACK");
    throw Object.assign(new Error("database or disk is full"), { code: "ERR_SQLITE_ERROR", errcode: 13 });
  });
  const makeRoom = () => spy.mockRestore();
  onTestFinished(makeRoom);
  return makeRoom;
}

test("what happens while the disk is full is kept once there is room, and what was refused then doesn't come back", () => {
  const folder = temporaryFolder();
  const store = openStore(folder, () => {});
  const known = store.add(task("begun before"), []);
  const makeRoom = fillDiskOfStores();
  store.addFiles(known, [{ source: "/a.jpg", rel: "a.jpg", size: 5 }]);
  store.save(known);
  expect(() => store.commit()).toThrow("full");
  let refusal: unknown;
  try {
    store.add(task("refused"), [{ source: "/b.jpg", rel: "b.jpg", size: 5 }]);
  } catch (error) {
    refusal = error;
  }
  expect(isDiskFull(refusal)).toBe(true);
  expect(store.waiting(known, -1, 10)).toMatchObject([{ rel: "a.jpg" }]);
  makeRoom();
  store.add(task("begun after"), []);
  store.close();

  const next = openStore(folder, () => {});
  onTestFinished(() => next.close());
  const [first, ...others] = next.tasks();
  expect(others.map(({ id }) => id)).toEqual(["begun after"]);
  expect(first).toMatchObject({ id: "begun before", fileCount: 1, totalSize: 5 });
  expect(next.files(first!, 0, 10)).toMatchObject([{ rel: "a.jpg" }]);
});
