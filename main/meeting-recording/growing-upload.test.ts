import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Caller } from "#platform/shell.ts";
import { NasSpaceType } from "#shared/device-files.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { DeviceRoutePool } from "../device/route-pool.ts";
import { SidecarTransferBridge } from "../transfer-tasks/bridge.ts";
import type { Program } from "../transfer-tasks/sidecar-program.ts";
import { GrowingUploads } from "./growing-upload.ts";
import { RecordingSessions } from "./sessions/sessions.ts";

const RECORD = "/api/v1/file/record";
const robin = { state: "active", ownerId: "robin", sessionEpoch: 1 } as const;
const scope = { ...robin, isCurrent: () => true, subscribe: () => () => {} };

/**
 * A line to the device that counts what goes there, and ends after so many further bytes when it is told to. Whatever has
 * passed arrives, also when the one who has sent it is gone.
 */
async function countedLine(port: number, host: string) {
  const line = { sent: 0, cuts: [] as number[], port: 0 };
  const sockets = new Set<Socket>();
  const server = createServer((near) => {
    const far = connect(port, host);
    for (const socket of [near, far]) {
      sockets.add(socket);
      socket.on("error", () => {});
    }
    far.on("close", () => near.destroy());
    near.on("close", () => far.resume().end());
    far.pipe(near);
    near.on("data", (bytes) => {
      line.sent += bytes.length;
      if (!far.write(bytes)) near.pause();
      if (line.sent < (line.cuts[0] ?? Infinity)) return;
      line.cuts.shift();
      near.pause();
      // Whoever asks anew may do so only when the device has read all of it, and hears nothing of how it took the end.
      far.unpipe(near).resume().end();
    });
    far.on("drain", () => near.resume());
  });
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  line.port = (server.address() as { port: number }).port;
  return line;
}

/** An imported recording of so many bytes, and a device that has a meeting for it. */
async function recordingOf(bytes: number) {
  const files = temporaryFolder();
  mkdirSync(join(files, "data", "Records"), { recursive: true });
  const client = await deviceForTest({ files });
  const { device, token, world } = client;
  const line = await countedLine(device.port, device.host);
  const baseUrl = `http://127.0.0.1:${line.port}`;
  const pool = new DeviceRoutePool();
  pool.update("lan", { baseUrl, transferBaseUrl: baseUrl, resolveOtaBaseUrl: async () => baseUrl });
  const routed = { pool, lifetime: new AbortController() };
  const [data, folder] = [temporaryFolder(), temporaryFolder()];
  const sound = randomBytes(bytes);
  const ask = async (method: string, path: string, body?: object) => {
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    const asked = { method, headers, ...(body && { body: JSON.stringify(body) }) };
    const answer = await fetch(`http://${device.host}:${device.port}${path}`, asked);
    return ((await answer.json()) as { data: { meeting: { id: string; audio_path: string } } }).data.meeting;
  };
  const { id: meetingId } = await ask("POST", RECORD, { title: "Roof" });
  let sessionId: string | undefined;
  /** What a process of the host has of it. */
  const start = async (program?: () => Program) => {
    const transfers = new SidecarTransferBridge({
      ...(program && { program }),
      folder: data,
      log: () => {},
      account: { session: robin, isLeaving: false, onChanged: () => () => {} },
      notifyTask: () => {},
    });
    onTestFinished(() => transfers.shutdown());
    const sessions = new RecordingSessions(folder, () => {}, { owe: () => {} });
    const owner = { accountId: "robin", deviceSn: device.sn };
    const fill = async (audio: string) => {
      writeFileSync(audio, sound);
      return { bytes };
    };
    const made = { mimeType: "audio/wav", title: "Roof", ending: ".wav", fill } as const;
    const session = sessionId ? await sessions.load(sessionId) : await sessions.create(owner, made, () => true);
    ({ sessionId } = session.owner);
    const around = {
      transfers,
      sessions,
      log: () => {},
      account: { captureDesktopAccountScope: () => scope },
      devices: { get: () => routed, onlyDeviceOf: new WeakMap() },
      native: { prepareNativeTransfer: async () => ({ kind: "legacy" }) },
    };
    const growing = new GrowingUploads(around as never);
    const life = { add: () => {}, end: () => {}, child: () => life };
    const caller = { window: { role: "main" }, page: { life } } as unknown as Caller;
    const send = (signal = new AbortController().signal, onProgress: (fraction: number) => void = () => {}) =>
      growing.finish(session, { device: routed, deviceSn: device.sn, token, signal, meetingId, onProgress }, caller);
    return { transfers, sessions, session, send };
  };
  const there = () =>
    readdirSync(files, { recursive: true, encoding: "utf8" })
      .filter((path) => /Records[/\\]/.test(path))
      .map((path) =>
        createHash("md5")
          .update(readFileSync(join(files, path)))
          .digest("hex"),
      );
  const remove = () => rmSync(join(files, "data", "Records"), { recursive: true });
  const meeting = () => ask("GET", `${RECORD}/${meetingId}`);
  return {
    device,
    world,
    line,
    start,
    files,
    there,
    remove,
    meeting,
    digest: createHash("md5").update(sound).digest("hex"),
  };
}

test("no byte of a recording leaves twice, whatever ends on the way: the line, the application, the last answer", async () => {
  const size = 40_000_000;
  const { device, line, start, there, meeting, digest } = await recordingOf(size);
  line.cuts = Array.from({ length: 10 }, (_, at) => 3_000_000 + at * 2_300_000);
  const first = await start();
  const gone = new AbortController();
  const over = first.send(gone.signal, (fraction) => fraction > 0.6 && gone.abort(new Error("quit"))).catch(String);
  expect(await over).toContain("quit");
  await first.transfers.shutdown();

  device.fail(`POST ${RECORD}/*`, "lost-answer");
  const second = await start();
  expect(await second.send().catch(String)).toContain("Failure");
  await second.send();
  expect(there()).toEqual([digest]);
  expect((await meeting()).audio_path).toContain("/Records/");
  expect(line.sent / size).toBeLessThan(1.01);
});

test("sound that has arrived damaged takes its own place, and is given up after three times", async () => {
  const { device, start, there, digest } = await recordingOf(300_000);
  const damaged = { status: 422, json: { code: 97_004, msg: "checksum mismatch" } };
  device.fail(`POST ${RECORD}/*`, damaged);
  const { send } = await start();
  await send();
  expect(there()).toEqual([digest]);

  const other = await recordingOf(1000);
  // Some devices write numbers as text.
  const inText = { ...damaged, json: { ...damaged.json, code: "97004" } };
  for (let time = 0; time < 3; time++) other.device.fail(`POST ${RECORD}/*`, inText);
  const again = await other.start();
  await expect(again.send()).rejects.toMatchObject({ code: "checksum_failed" });
  // What lies there would be refused for ever.
  const before = other.line.sent;
  await again.send();
  expect(other.line.sent - before).toBeGreaterThan(1000);
  expect((await other.meeting()).audio_path).toContain("/Records/");
});

test("sound that has arrived damaged takes nobody else's place when the device has moved its recordings", async () => {
  const { device, start, files, digest } = await recordingOf(1000);
  const other = join(files, "data", "New", "Records");
  mkdirSync(other, { recursive: true });
  writeFileSync(join(other, "Roof.wav"), "another meeting");
  for (const path of ["/data/Records", "/data/New/Records", "/data/New/Records"]) {
    const data = { spaces: [{ type: NasSpaceType.Records, path }] };
    device.fail("GET /api/v1/file/spaces", { status: 200, json: { code: 200, data } });
  }
  device.fail(`POST ${RECORD}/*`, { status: 422, json: { code: 97_004, msg: "checksum mismatch" } });
  const { send } = await start();
  await send();
  expect(readFileSync(join(other, "Roof.wav"), "utf8")).toBe("another meeting");
  const sounds = readdirSync(other).map((name) => readFileSync(join(other, name)));
  expect(sounds.map((sound) => createHash("md5").update(sound).digest("hex"))).toContain(digest);
});

const REFUSALS = [
  [404, 404],
  [409, 409],
  [422, 97_003],
  [422, 97_004],
  [422, 97_005],
] as const;

test.each(REFUSALS)("a meeting keeps its sound when a second attach is refused with %i, %i", async (status, code) => {
  const { device, start, there, meeting, digest } = await recordingOf(1000);
  const { send } = await start();
  device.fail(`POST ${RECORD}/*`, "lost-answer");
  await expect(send()).rejects.toMatchObject({ code: "offline" });
  device.fail(`POST ${RECORD}/*`, { status, json: { code, msg: "no" } });
  expect(await send()).toMatchObject({ audio_path: (await meeting()).audio_path });
  expect(there()).toEqual([digest]);
});

test("what a device has refused lies there for the next try, unless it never wants it", async () => {
  const size = 1_000_000;
  const { device, line, start, there, remove, digest } = await recordingOf(size);
  const { send, session } = await start();
  const refused = async (status: number, code: number) => {
    device.fail(`POST ${RECORD}/*`, { status, json: { code, msg: "no" } });
    const before = line.sent;
    await expect(send()).rejects.toMatchObject({ answer: { status, code } });
    return [Math.round((line.sent - before) / size), there().length, session.manifest.serverPath !== undefined];
  };
  expect(await refused(409, 409)).toEqual([1, 1, true]);
  expect(await refused(422, 97_003)).toEqual([0, 1, true]);
  expect(await refused(404, 404)).toEqual([0, 1, true]);
  expect(await refused(422, 97_005)).toEqual([0, 0, false]);
  expect(await refused(409, 409)).toEqual([1, 1, true]);
  // Somebody has deleted it there.
  remove();
  await send();
  expect(there()).toEqual([digest]);
});

test("who deletes a recording doesn't wait for a device that says nothing to those who began to send it", async () => {
  const { device, world, start } = await recordingOf(1000);
  device.fail("GET /api/v1/file/spaces", { hold: "silent" });
  const { send } = await start();
  const begun = send();
  await world.holds.held("silent");
  const deleted = new AbortController();
  const sent = send(deleted.signal);
  deleted.abort(new Error("deleted"));
  await expect(sent).rejects.toThrow("deleted");
  world.holds.release("silent");
  await begun;
});

test("who can't send anything from this computer hears that it isn't the device", async () => {
  const { start } = await recordingOf(1000);
  const { send } = await start(() => ({ command: process.execPath, first: ["--eval", "process.exit(3)"] }));
  await expect(send()).rejects.toMatchObject({ code: "unavailable" });
});

test("a recording that is deleted while its transfer begins leaves nothing behind", async () => {
  const { start } = await recordingOf(1000);
  const { transfers, sessions, session, send } = await start();
  const begin = transfers.enqueueGrowingUpload.bind(transfers);
  transfers.enqueueGrowingUpload = async (...asked) => {
    const task = await begin(...asked);
    await sessions.remove(session);
    return task;
  };
  await expect(send()).rejects.toThrow("isn't here");
  expect(existsSync(sessions.files.folder(session.owner.sessionId))).toBe(false);
  expect([...transfers.views()]).toEqual([]);
});

test.each<[string, object]>([
  ["a page", { bytes: "<html>Sign in</html>" }],
  ["a refusal in another form", { json: { error: { message: "not today" } } }],
  ["a yes without the meeting", { json: { code: 200, data: null } }],
])("a recording isn't home until the device names its meeting: after %s it is asked again", async (_, answer) => {
  const { device, start, meeting } = await recordingOf(1000);
  device.fail(`POST ${RECORD}/*`, { status: 200, ...answer });
  const { send } = await start();
  await expect(send()).rejects.toMatchObject({ code: "offline" });
  expect((await meeting()).audio_path).toBeFalsy();
  expect(await send()).toMatchObject({ id: (await meeting()).id });
});
