import { createHash } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { ContextImportApi, parseImportEndpoint } from "./context-import-api.ts";
import { AgentContextError, ContextImportApiError, DEVICE_CODES, mapApiError } from "./import-errors.ts";
import { decodePlanLine, decodeUnchangedLine, isNormalizedAbsolutePosixPath, OutcomeMap } from "./import-plan.ts";

const SOURCES = "POST /api/v1/context-import/sources";
const newSource = {
  source_id: "here/1",
  device_key: "key",
  agent: "codex",
  device_name: "Laptop",
  os_user: "robin",
  folder_name: "Laptop",
};

async function apiForTest({ mostBytes = 1_000_000 } = {}) {
  const files = temporaryFolder();
  const { device, token, world } = await deviceForTest({ files });
  const origin = `http://${device.host}:${device.port}`;
  const options = { backoffMs: [0], mostBytes, isOfDevice: (asked: string) => asked === origin };
  return { api: new ContextImportApi(origin, token, options), device, world, files, origin, options };
}
const codeOf = (promise: Promise<unknown>) =>
  promise.then(
    () => "none",
    (error: unknown) => mapApiError(error).code,
  );

test("an import is registered, compared, reported and closed", async () => {
  const { api, files } = await apiForTest();
  const { source, created } = await api.createSource(newSource);
  expect({ created, dir: source.agent_dir }).toEqual({ created: true, dir: "/data/context/Laptop/Codex" });
  expect((await api.createSource(newSource)).created).toBe(false);
  expect(await api.isDirEmpty(source.agent_dir)).toBe(true);
  await writeFile(join(files, source.agent_dir, "same"), "abc");
  await writeFile(join(files, source.agent_dir, "other"), "abc");
  expect(await api.isDirEmpty(source.agent_dir)).toBe(false);

  const sha256 = createHash("sha256").update("abc").digest("hex");
  const entries = ["fresh", "same", "other"].map((rel) => ({
    rel,
    size: 3,
    mtime: 5,
    ...(rel === "same" && { sha256 }),
  }));
  const { results, stats } = await api.compare("here/1", entries);
  expect(results.map(({ action }) => action)).toEqual(["new", "unchanged", "conflict"]);
  expect(stats).toEqual({ new: 1, changed: 0, unchanged: 1, conflict: 1 });

  const { location_lease } = await api.resolveSource("here/1");
  const planned = { planned_count: 3, planned_bytes: 9, location_lease };
  expect(await api.createImport("here/1", { import_id: "a", ...planned })).toMatchObject({ created: true });
  expect(await api.createImport("here/1", { import_id: "a", ...planned })).toMatchObject({ created: false });
  expect(await codeOf(api.createImport("here/1", { import_id: "b", ...planned }))).toBe("IMPORT_IN_PROGRESS");
  const report = { done: entries.slice(0, 1), failed: [{ rel: "same", code: "X" }], skipped: ["other"] };
  await api.reportFiles("a", report);
  expect(await api.reportFiles("a", report)).toEqual({ done_count: 1, failed_count: 1, skipped_count: 1 });
  expect(await api.finish("a", "partial")).toMatchObject({ status: "partial", done_bytes: 3 });
  expect(await codeOf(api.reportFiles("a", report))).toBe("RUN_FINISHED");
  expect(await api.listImports("here/1")).toMatchObject([{ import_id: "a", status: "partial" }]);
  expect((await api.compare("here/1", [{ rel: "fresh", size: 4, mtime: 6 }])).results[0]?.action).toBe("changed");

  // Its folder is gone, then built anew: what was planned for the old one is refused.
  await rm(join(files, source.agent_dir), { recursive: true });
  expect((await api.resolveSource("here/1")).status).toBe("missing");
  expect(await codeOf(api.createImport("here/1", { import_id: "c", ...planned }))).toBe("SOURCE_MISSING");
  await api.createSource({ ...newSource, recreate: true });
  expect(await codeOf(api.createImport("here/1", { import_id: "c", ...planned }))).toBe("RUN_FINISHED");
  expect(await api.deleteSource("here/1")).toMatchObject({ source_id: "here/1", runs_removed: 1 });
  expect(await codeOf(api.deleteSource("here/1"))).toBe("SOURCE_NOT_FOUND");
  expect(await api.listSources()).toEqual([]);
});

test("folders are made with all that lie above them, and one that is there is good", async () => {
  const { api, world } = await apiForTest();
  await api.ensureFolder("/data/context/a b/c/");
  await api.ensureFolder("/data/context/a b/c");
  expect(await api.isDirEmpty("/data/context/a b")).toBe(false);
  expect(await api.isDirEmpty("/data/context/gone")).toBe(true);
  for (const otherForms of [false, true]) {
    world.otherForms = otherForms;
    expect(await api.isDirEmpty("/data/context/a b/c")).toBe(true);
  }
  for (const dir of ["a", "/", "/a/.."]) await expect(api.ensureFolder(dir)).rejects.toThrow("invalid directory");
});

test("what goes wrong on the way is tried again, and a refusal isn't", async () => {
  const { api, device } = await apiForTest();
  device.fail(SOURCES, { status: 503 });
  expect((await api.createSource(newSource)).created).toBe(true);
  await api.deleteSource(newSource.source_id);
  // The second go finds the source that the first has made.
  device.fail(SOURCES, "lost-answer");
  expect((await api.createSource(newSource)).created).toBe(true);
  const list = SOURCES.replace("POST", "GET");
  for (let go = 0; go < 3; go++) device.fail(list, "reset");
  expect(await codeOf(api.listSources())).toBe("NETWORK_ERROR");
  device.fail(list, { status: 404, bytes: "no such page" });
  expect(await codeOf(api.listSources())).toBe("UNSUPPORTED");
  expect(await api.listSources()).toHaveLength(1);
  device.fail(list, "reject-before-execution");
  expect(await codeOf(api.listSources())).toBe("UNAUTHORIZED");
});

test("an answer over the cap counts as none", async () => {
  const { api } = await apiForTest({ mostBytes: 300 });
  const error = await api.createSource(newSource).catch((failure: unknown) => failure);
  expect(error).toMatchObject({ code: 0, message: expect.stringMatching(/^network: response exceeds/) as unknown });
});

test("a token goes to no address but its device's", async () => {
  const { options } = await apiForTest();
  let asked = 0;
  const stranger = createServer((_, response) => {
    asked++;
    response.end("{}");
  });
  await new Promise<void>((resolve) => void stranger.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void stranger.close());
  const { port } = stranger.address() as { port: number };
  const api = new ContextImportApi(`http://127.0.0.1:${port}`, "token", options);
  expect(await codeOf(api.listSources())).toBe("NETWORK_ERROR");
  expect(asked).toBe(0);
  expect(parseImportEndpoint(" http://nas.local:80/ ")).toBe("http://nas.local");
  const wrong = [7, " ", "nas", "ftp://nas", "http://a:b@nas", "http://nas/x", "http://nas/?a", "http://nas/#a"];
  for (const address of wrong) expect(() => parseImportEndpoint(address)).toThrow("INVALID_REQUEST: ");
});

test("each failure has the code that the pages know", () => {
  const codes = Object.values(DEVICE_CODES).map((code) => mapApiError(new ContextImportApiError(code, "why")).code);
  expect(codes).toEqual(Object.keys(DEVICE_CODES));
  expect(mapApiError(new ContextImportApiError(83_099, "why")).message).toBe("SERVER_83099: why");
  expect(mapApiError(new TypeError("x")).code).toBe("INTERNAL");
  const known = new AgentContextError("CONSENT_REQUIRED");
  expect(mapApiError(known)).toBe(known);
  expect(known.message).toBe("CONSENT_REQUIRED");
});

test("the lines and outcomes of a plan read the same after a restart", () => {
  expect(decodePlanLine('{"rel":"a","path":"/a","size":"x","action":"odd"}')).toEqual({
    rel: "a",
    path: "/a",
    size: 0,
    mtime: 0,
    action: "new",
  });
  expect(decodePlanLine("{")).toBeUndefined();
  expect(decodeUnchangedLine('{"rel":"a"}')).toBeUndefined();
  expect(["/", "/a b/c"].every(isNormalizedAbsolutePosixPath)).toBe(true);
  expect(["", "a", "/a/", "/a//b", "/a/../b", "/a\0"].some(isNormalizedAbsolutePosixPath)).toBe(false);

  const map = OutcomeMap.create(4);
  map.setOutcome(0, 1);
  map.setReported(0);
  map.setOutcome(0, 1);
  map.setOutcome(1, 2);
  map.setOutcome(9, 2);
  const counts = { done: 1, failed: 1, skipped: 0, pending: 2, unreported: 1 };
  expect(map.counts()).toEqual(counts);
  expect(map.toBase64()).toBe("gQIAAA==");
  expect(OutcomeMap.fromBase64(map.toBase64(), 4).counts()).toEqual(counts);
  expect(OutcomeMap.fromBase64("gQ==", 2).outcome(1)).toBe(0);
  expect(OutcomeMap.fromBase64("?", 2).counts().pending).toBe(2);
  map.setOutcome(0, 3);
  expect(map.reported(0)).toBe(false);
  map.setReported(0);
  map.clearReported();
  expect(map.counts().unreported).toBe(2);
});
