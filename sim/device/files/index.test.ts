import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { LocalTaskStatus } from "#shared/device-files.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { CAMERA_FOLDER } from "./drawn/drawn-pictures.ts";

type Row = { path: string; filename: string; size: number; created_at: number; mtime: number };
type Page = { total: number; content: Row[] };
type Client = Awaited<ReturnType<typeof deviceForTest>>;

const names = ({ content }: Page) => content.map(({ filename }) => filename);
const list = async (client: Client, path: string, more: object = {}) =>
  (await client.ask("POST", "/api/v1/file/list", { path, index: 1, size: 50, ...more })).data as Page;

const ORDERS = [
  [1, (a: Row, b: Row) => new Intl.Collator().compare(a.filename, b.filename)],
  [2, (a: Row, b: Row) => a.size - b.size],
  [4, (a: Row, b: Row) => a.created_at - b.created_at],
  [5, (a: Row, b: Row) => a.mtime - b.mtime],
] as const;

test("pages of drawn pictures are in order from both ends, and a page of very many comes as soon as one of few", async () => {
  const many = await deviceForTest({ files: temporaryFolder(), pictures: 100_000 });
  const few = await deviceForTest({ files: temporaryFolder(), pictures: 100 });
  const took: { many: number[]; few: number[] } = { many: [], few: [] };
  const ask = async (client: Client, total: number, index: number, order: object = {}) => {
    const begun = performance.now();
    const page = await list(client, CAMERA_FOLDER, { ...order, index });
    took[client === many ? "many" : "few"].push(performance.now() - begun);
    expect([page.total, page.content.length]).toEqual([total, 50]);
    return page.content;
  };
  for (const [sort_type, inOrder] of ORDERS)
    for (const sort_order of [0, 1]) {
      const order = { sort_type, sort_order };
      const first = await ask(many, 100_000, 1, order);
      const last = await ask(many, 100_000, 2000, order);
      await ask(few, 100, 1, order);
      await ask(few, 100, 2, order);
      const rows = sort_order ? [...first, ...last].toReversed() : [...first, ...last];
      expect(rows.every((row, at) => at === 0 || inOrder(rows[at - 1] as Row, row) <= 0)).toBe(true);
    }
  // The fastest ones: what else this computer does only ever adds to them.
  const isAsFast = async () => {
    await ask(many, 100_000, 1000);
    await ask(few, 100, 1);
    return Math.min(...took.many) < 2 * Math.min(...took.few) + 2;
  };
  await expect.poll(isAsFast).toBe(true);
});

test("what is renamed, moved, deleted, brought back or written is in the next answer, and after a restart", async () => {
  const files = temporaryFolder();
  const client = await deviceForTest({ files, pictures: 30 });
  const [a = "", b = "", c = "", d = ""] = names(await list(client, CAMERA_FOLDER));
  const at = (name: string) => `${CAMERA_FOLDER}/${name}`;

  await client.ask("PUT", "/api/v1/file/rename", { old_path: at(a), new_path: at("first.jpg") });
  await (await client.fetch("DELETE", "/api/v1/file/delete", { paths: [at(b), at(c)] })).text();
  const bin = (await client.ask("GET", "/api/v1/file/recycle/media")).data as { items: { id: string; path: string }[] };
  const id = bin.items.find(({ path }) => path === at(b))?.id;
  await (await client.fetch("POST", "/api/v1/file/recycle/restore", { ids: [id] })).text();
  await client.ask("POST", "/api/v1/file/tasks", { type: 2, source_paths: [at(d)], target_path: "/data/user/Kept" });
  await client.ask("POST", "/api/v1/file/tasks", { type: 1, source_paths: [at(b)], target_path: "/data/user/Kept" });
  await writeFile(join(files, CAMERA_FOLDER, "written.txt"), "here");

  const expectChanges = async (device: Client) => {
    const now = names(await list(device, CAMERA_FOLDER));
    expect([a, b, c, d, "first.jpg", "written.txt"].map((name) => now.includes(name))).toEqual([
      false,
      true,
      false,
      false,
      true,
      true,
    ]);
    expect(names(await list(device, "/data/user/Kept"))).toEqual([b, d]);
    const media = (await device.ask("POST", "/api/v1/file/index/dblist", { types: [1, 2] })).data as { total: number };
    expect(media.total).toBe(30);
  };
  await expectChanges(client);
  await writeFile(join(files, CAMERA_FOLDER, "written.txt"), "here and longer");
  const { content } = await list(client, CAMERA_FOLDER);
  expect(content.find(({ filename }) => filename === "written.txt")?.size).toBe(15);
  await expectChanges(await deviceForTest({ files, pictures: 30 }));
});

test("work that couldn't be done is tried again with all its sources, and leaves its number to nobody", async () => {
  const files = temporaryFolder();
  const client = await deviceForTest({ files, pictures: 2 });
  const sources = names(await list(client, CAMERA_FOLDER));
  const work = {
    type: 1,
    source_paths: sources.map((name) => `${CAMERA_FOLDER}/${name}`),
    target_path: "/data/user/Kept",
  };
  const begin = async () =>
    (await client.ask("POST", "/api/v1/file/tasks", work)).data as { id: number; status: number };
  const inTheWay = join(files, "data/user/Kept");
  await mkdir(dirname(inTheWay), { recursive: true });
  await writeFile(inTheWay, "a file");
  const [first, failed] = [await begin(), await begin()];
  expect(failed.status).toBe(LocalTaskStatus.Fail);
  await client.ask("DELETE", `/api/v1/file/tasks/${first.id}`);
  expect((await begin()).id).not.toBe(failed.id);

  await rm(inTheWay);
  await client.ask("POST", `/api/v1/file/tasks/${failed.id}/retry`);
  expect(names(await list(client, "/data/user/Kept"))).toEqual(sources);
});

test("a drawn picture is whole, as long as it was listed, and the same at every start", async () => {
  const files = temporaryFolder();
  const device = await deviceForTest({ files, pictures: 400 });
  const { content } = await list(device, CAMERA_FOLDER, { size: 400 });
  const film = content.find(({ filename }) => filename.endsWith(".mp4"));
  const again = await deviceForTest({ files, pictures: 400 });
  for (const { path, size } of [content[7] as Row, film as Row]) {
    const view = `/api/v1/file/view?path=${encodeURIComponent(path)}`;
    const whole = Buffer.from(await (await device.fetch("GET", view)).arrayBuffer());
    expect(whole.length).toBe(size);
    const rest = await again.fetch("GET", view, undefined, { range: "bytes=1000-" });
    expect(Buffer.from(await rest.arrayBuffer())).toEqual(whole.subarray(1000));
    const small = await device.fetch("GET", `/api/v1/file/thumbnail?path=${encodeURIComponent(path)}&size=250`);
    expect(Buffer.from(await small.arrayBuffer()).subarray(0, 2)).toEqual(Buffer.from([0xff, 0xd8]));
  }
});

test("the index counts each day of a clock's zone, and what has no date comes last", async () => {
  const files = temporaryFolder();
  await mkdir(join(files, "data/user"), { recursive: true });
  await writeFile(join(files, "data/user/notes.txt"), "no picture");
  const device = await deviceForTest({ files, pictures: 2000 });
  const asked = { types: [1, 2], scope: "user" };
  const ask = async <T>(path: string, body: object) =>
    (await device.ask("POST", `/api/v1/file/index/${path}`, body)).data as T;
  const { items, total } = await ask<{ items: { path: string; created_at: number }[]; total: number }>("dblist", {
    ...asked,
    size: 2000,
  });
  const countDays = (timezone_offset: string) =>
    ask<{ time_buckets: { time_bucket: string; count: number }[]; total: number }>("time-buckets", {
      ...asked,
      timezone_offset,
    });
  await countDays("+00:00");
  const counted = await countDays("+05:30");
  const dated = items.filter(({ created_at }) => created_at > 0);
  const days = Map.groupBy(dated, ({ created_at }) =>
    new Date((created_at + 5.5 * 3600) * 1000).toISOString().slice(0, 10),
  );
  expect([total, counted.total, dated.length]).toEqual([2000, 2000, 1990]);
  expect(items.slice(dated.length).every(({ created_at }) => created_at === 0)).toBe(true);
  expect(counted.time_buckets.map(({ time_bucket, count }) => [time_bucket, count])).toEqual(
    [...days].map(([day, rows]) => [day, rows.length]),
  );

  const [newest] = counted.time_buckets;
  const gone = dated.slice(0, newest?.count).map(({ path }) => path);
  await (await device.fetch("DELETE", "/api/v1/file/delete", { paths: gone })).text();
  expect((await countDays("+05:30")).time_buckets).toEqual(counted.time_buckets.slice(1));
});
