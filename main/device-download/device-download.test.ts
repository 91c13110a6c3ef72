import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { devicePageForTest } from "#test/support/device-page.ts";
import { readBoundedBytes, readTextCapped } from "../read-bounded-bytes.ts";
import { validateDeviceRequest } from "./download-address.ts";
import { describeJsonErrorEnvelope } from "./json-error.ts";
import { writeResponseBodyToFile } from "./save-response.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

let folder = "";
beforeEach(() => {
  folder = temporaryFolder();
});

/** A body that comes in these pieces and then ends, or fails. */
function inPieces(pieces: string[], headers: Record<string, string> = {}, failure?: Error) {
  const left = [...pieces];
  const state = { cancelled: false };
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      pull: (controller) => {
        const piece = left.shift();
        if (piece !== undefined) controller.enqueue(new TextEncoder().encode(piece));
        else if (failure) controller.error(failure);
        else controller.close();
      },
      cancel: () => void (state.cancelled = true),
    },
    { highWaterMark: 0 },
  );
  return { response: new Response(body, { headers }), left, state };
}

test("a body is read no further than its limit", async () => {
  expect(Buffer.from(await readBoundedBytes(inPieces(["ab", "cd"]).response, 4)).toString()).toBe("abcd");
  const declared = inPieces(["ab"], { "content-length": "5" });
  await expect(readBoundedBytes(declared.response, 4)).rejects.toThrow("web-service response too large");
  expect([declared.left.length, declared.state.cancelled]).toEqual([1, true]);
  const long = inPieces(["ab", "cde", "f"]);
  await expect(readBoundedBytes(long.response, 4)).rejects.toThrow("web-service response too large");
  expect([long.left.length, long.state.cancelled]).toEqual([1, true]);

  const text = inPieces(["aü", "bcd", "e"]);
  expect(await readTextCapped(text.response, 5)).toEqual({ text: "aü", truncated: true });
  expect(text.state.cancelled).toBe(true);
});

test.each<[string, string, string | null]>([
  ["Application/JSON; charset=utf-8", '{"code":500,"msg":"disk full"}', "server error code 500: disk full"],
  ["application/json", '{"code":500,"msg":""}', "server error code 500"],
  ["application/json", '{"code":0}', "unexpected JSON response (expected file bytes)"],
  ["application/json", `{"code":500,"msg":"${"x".repeat(70_000)}"}`, "unexpected JSON response (expected file bytes)"],
  ["text/plain", '{"code":500}', null],
])("a device that answers %s %s in place of a file", async (type, body, error) => {
  expect(await describeJsonErrorEnvelope(new Response(body, { headers: { "content-type": type } }))).toBe(error);
});

test("a download takes its file's place only when it is whole and still wanted", async () => {
  const path = join(folder, "film.mp4");
  await writeFile(path, "old");
  const save = (response: Response, signal = new AbortController().signal, check?: () => void) =>
    writeResponseBodyToFile(response, path, signal, check);
  const broken = inPieces(["ab"], {}, new Error("broken off"));
  await expect(save(broken.response)).rejects.toThrow("broken off");
  await expect(save(new Response(null))).rejects.toThrow("response body is not streamable");
  const homeless = inPieces(["ab"]);
  const nowhere = writeResponseBodyToFile(
    homeless.response,
    join(folder, "gone/film.mp4"),
    new AbortController().signal,
  );
  await expect(nowhere).rejects.toThrow("ENOENT");
  expect(homeless.state.cancelled).toBe(true);
  let checks = 0;
  const unwanted = () => {
    if ((checks += 1) > 1) throw new Error("signed out");
  };
  await expect(save(inPieces(["ab"]).response, undefined, unwanted)).rejects.toThrow("signed out");
  await expect(save(inPieces(["ab"]).response, AbortSignal.abort(new Error("stopped")))).rejects.toThrow("stopped");
  expect([await readdir(folder), await readFile(path, "utf8")]).toEqual([["film.mp4"], "old"]);

  await save(inPieces(["ab", "cd"]).response);
  expect([await readdir(folder), await readFile(path, "utf8")]).toEqual([["film.mp4"], "abcd"]);
});

test("a page saves a device's file where the user wants it, and learns why when it can't", async () => {
  await writeFile(join(folder, "film.mp4"), "the film");
  await writeFile(join(folder, "songs.m3u8"), "/music/song.mp3");
  const { device, token } = await deviceForTest({ files: folder });
  const { desktop, open, answers, host: application } = await devicePageForTest();
  const { sn, host, port } = device;
  await desktop.deviceConnections?.syncBindings?.(0, 1, [
    { sn, shape: "device", addresses: [{ host, port }], peerId: null },
  ]);
  const save = (name: string, page = desktop, isNamed = true) => {
    const baseUrl = `http://${host}:${port}`;
    const path = `/api/v1/file/view?path=%2F${name}`;
    const metadata = isNamed ? { baseUrl, deviceSn: sn, path } : undefined;
    return page.downloadFile?.({ url: `${baseUrl}${path}&token=${token}`, filename: name, device: metadata });
  };
  // As long as a name can be.
  const name = `${"会".repeat(83)}.mp4`;
  const target = join(folder, name);
  const copy = join(folder, "copy.m3u8");
  answers.save.push(target, undefined, join(folder, "gone.mp4"), copy);
  expect(await save("film.mp4")).toEqual({ ok: true, canceled: false });
  expect(await readFile(target, "utf8")).toBe("the film");
  expect(await save("film.mp4")).toEqual({ ok: false, canceled: true });
  expect(await save("gone.mp4")).toEqual({
    ok: false,
    canceled: false,
    error: "server error code 65000: file not found",
  });
  expect(await save("songs.m3u8")).toEqual({ ok: true, canceled: false });
  expect(await readFile(copy, "utf8")).toBe("/music/song.mp3");
  answers.save.push(target);
  device.fail("GET /api/v1/file/view", { status: 200, headers: { "content-type": "text/html" }, bytes: "Welcome" });
  expect([await save("film.mp4"), await readFile(target, "utf8")]).toEqual([{ ok: true, canceled: false }, "the film"]);
  // The chat of another device gets nothing here, however it asks, and the user isn't asked where to put it.
  const elsewhere = await open("detached-chat");
  const refused = { ok: false, canceled: false, error: "this window may not reach that address" };
  expect([await save("film.mp4", elsewhere), await save("film.mp4", elsewhere, false)]).toEqual([refused, refused]);
  const saved = ["copy.m3u8", "film.mp4", "songs.m3u8", name];
  expect((await readdir(folder)).sort()).toEqual(saved);

  // The application ends in the middle of a download, which leaves nothing behind.
  answers.save.push(join(folder, "half.mp4"));
  device.fail("GET /api/v1/file/view", { silentAfter: 4 });
  const half = save("film.mp4");
  await expect.poll(() => readdir(folder)).toHaveLength(5);
  await application.quit.ask();
  await application.quit.over;
  expect((await readdir(folder)).sort()).toEqual(saved);
  expect(await half).toMatchObject({ ok: false });
});

const url = "http://10.0.0.2:9090/api/v1/file/view?path=%2Fa+b&token=t";
const metadata = { baseUrl: "http://10.0.0.2:9090/", deviceSn: "MVT1", path: "/api/v1/file/view?path=%2Fa%20b" };
const deep = `/api/v1/file/view?path=${encodeURIComponent(`/${"会议".repeat(40)}`.repeat(6))}`;
test.each<[string, object, string, string?]>([
  ["the same file", {}, url],
  ["a file deep in folders", { path: deep }, `http://10.0.0.2:9090${deep}`],
  ["another origin", { baseUrl: "http://10.0.0.3:9090" }, url, "device download origin mismatch"],
  ["no serial number", { deviceSn: "" }, url, "invalid device download metadata"],
  ["another endpoint", { path: "/api/v1/file/delete?path=%2Fa+b" }, url, "device download route mismatch"],
  ["another host in the path", { path: "//10.0.0.3/api/v1/file/view?path=%2Fa+b" }, url, "route mismatch"],
  ["another file", { path: "/api/v1/file/view?path=%2Fb" }, url, "device download route mismatch"],
  ["two files", { path: `${metadata.path}&path=%2Fb` }, url, "device download route mismatch"],
  ["more in the address", {}, `${url}&raw=1`, "device download route mismatch"],
])("metadata with %s", (_, change, address, refusal) => {
  const given = { ...metadata, ...change };
  const read = () => validateDeviceRequest(new URL(address), given);
  if (refusal) expect(read).toThrow(refusal);
  else expect(read()).toEqual(given);
});
