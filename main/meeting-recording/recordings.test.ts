import { randomUUID } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const ada = { accountId: "ada", deviceSn: "SN1" };
const piece = (letter: string, length = 4) => new Uint8Array(Buffer.alloc(length, letter));

async function recorder(folder = temporaryFolder()) {
  const host = hostForTest({ folder, platform: "darwin" });
  const window = host.host.main.open();
  const { recordings } = await host.desktopOf(window);
  await recordings?.syncContext?.(ada);
  const on = (id: string, name: string) => join(folder, "meeting-recordings", id, name);
  return {
    ...host,
    folder,
    window,
    recordings: recordings as Required<NonNullable<typeof recordings>>,
    sound: (id: string) => readFileSync(on(id, "audio"), "utf8"),
    on,
    awake: () => host.asked.filter(({ what }) => /awake|sleep/.test(what)).map(({ what }) => what),
  };
}
const failure = (work: Promise<unknown> | undefined) =>
  work?.then(
    () => "worked",
    (error: Error) => error.message,
  );

test("a recording holds what the page handed over, without its pauses", async () => {
  const { recordings, sound, awake, on } = await recorder();
  const [made, second] = await Promise.allSettled([
    recordings.start({ title: "  Roof: three offers " }),
    recordings.start({}),
  ]);
  const { sessionId, title, uploadFilename } = (
    made as PromiseFulfilledResult<Awaited<ReturnType<typeof recordings.start>>>
  ).value;
  expect([title, uploadFilename, second.status]).toEqual(["Roof: three offers", "Roof three offers.webm", "rejected"]);
  expect(await failure(recordings.start({}))).toContain("a recording is already active");
  expect(await failure(recordings.syncContext({ ...ada, deviceSn: "SN2" }))).toContain("while active");

  await recordings.append(sessionId, piece("a"));
  const paused = await recordings.setPaused(sessionId, true);
  expect(await recordings.setPaused(sessionId, true)).toMatchObject({ pausedAt: paused.pausedAt, status: "paused" });
  await recordings.setPaused(sessionId, false);
  await recordings.append(sessionId, piece("b", 40_000));
  expect([
    await failure(recordings.append(sessionId, piece("", 0))),
    await failure(recordings.discard(sessionId)),
  ]).toEqual([expect.stringContaining("invalid recording chunk"), expect.stringContaining("recording is busy")]);

  const ended = await recordings.finish(sessionId, 5);
  expect(ended).toMatchObject({ status: "ready", bytes: 40_004, durationMs: expect.any(Number) });
  expect(ended.durationMs).toBeLessThanOrEqual(5);
  // The last piece may come late.
  await recordings.append(sessionId, piece("c"));
  expect(sound(sessionId)).toBe(`aaaa${"b".repeat(40_000)}cccc`);
  expect(JSON.parse(readFileSync(on(sessionId, "manifest.json"), "utf8"))).toEqual({
    ...ended,
    bytes: 40_008,
    deviceSn: undefined,
  });
  expect(awake()).toEqual(["keep awake", "may sleep"]);

  await recordings.bindMeeting(sessionId, "m1");
  expect(await failure(recordings.bindMeeting(sessionId, "m2"))).toContain("already bound");
  expect((await recordings.listRecoverable()).map(({ meetingId }) => meetingId)).toEqual(["m1"]);
  await recordings.syncContext({ ...ada, accountId: "bob" });
  expect([await recordings.listRecoverable(), await failure(recordings.discard(sessionId))]).toEqual([
    [],
    expect.stringContaining("recording scope mismatch"),
  ]);
  await recordings.syncContext(ada);
  await recordings.discard(sessionId);
  expect(await recordings.listRecoverable()).toEqual([]);
});

test("recordings of a device that has left the account can be saved and deleted, with the texts for it", async () => {
  const { recordings, answers, desktopOf, window, folder } = await recorder();
  const is = (ownerId: string, sessionEpoch: number) =>
    desktopOf(window).then(({ accountSession }) => accountSession?.is?.({ state: "active", ownerId, sessionEpoch }));
  await is("ada", 1);
  for (const letter of ["a", "b"]) {
    const { sessionId } = await recordings.start({ title: "Roof" });
    await recordings.append(sessionId, piece(letter));
    await recordings.finish(sessionId, 1000);
  }
  // The account has no device any more, so nothing is recorded for any.
  await recordings.syncContext(null);
  expect(await recordings.listWaiting()).toEqual(["SN1", "SN1"]);
  const chosen = join(folder, "chosen");
  mkdirSync(join(chosen, "Study"), { recursive: true });
  const save = () => recordings.saveWaiting({ deviceSn: "SN1", title: "Where?", name: "Study", text: "Words" });
  expect(await save()).toBe(false);
  answers.folder.push(chosen);
  expect(await save()).toBe(true);
  const saved = readdirSync(join(chosen, "Study (2)")).toSorted();
  expect(saved.map((name) => [name, readFileSync(join(chosen, "Study (2)", name), "utf8")])).toEqual([
    ["Roof (2).webm", expect.stringMatching(/^(aaaa|bbbb)$/)],
    ["Roof.webm", expect.stringMatching(/^(aaaa|bbbb)$/)],
    ["Study (2).txt", "Words"],
  ]);

  await is("bob", 2);
  await recordings.deleteWaiting("SN1");
  expect(await recordings.listWaiting()).toEqual([]);
  await is("ada", 3);
  expect(await recordings.listWaiting()).toEqual(["SN1", "SN1"]);
  await recordings.deleteWaiting("SN1");
  expect(await recordings.listWaiting()).toEqual([]);
});

test("recordings are whole, however often their list is read while they begin", async () => {
  const { recordings, sound, answers, folder } = await recorder();
  const over = new AbortController();
  const reading = (async () => {
    while (!over.signal.aborted) await recordings.listRecoverable();
  })();
  writeFileSync(join(folder, "Roof.mp3"), "sound");
  const heard: string[] = [];
  for (let made = 0; made < 50; made++) {
    const { sessionId } = await recordings.start({});
    await recordings.append(sessionId, piece("a"));
    await recordings.finish(sessionId, 1000);
    heard.push(sound(sessionId));
    answers.choose.push([join(folder, "Roof.mp3")]);
    await recordings.selectAudio(`m${made}`);
  }
  over.abort();
  await reading;
  const listed = await recordings.listRecoverable();
  expect(heard).toEqual(Array.from({ length: 50 }, () => "aaaa"));
  expect(new Set(listed.map(({ meetingId }) => meetingId))).toHaveProperty("size", 51);
  expect(listed).toHaveLength(100);
});

test("a recording rests after the computer has slept for long, also when the system doesn't say so", async () => {
  let seconds = 1000;
  const uptime = vi.spyOn(os, "uptime").mockImplementation(() => seconds);
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => {
    vi.useRealTimers();
    uptime.mockRestore();
  });
  const { recordings, shell } = await recorder();
  let hear = (_isAsleep: boolean) => {};
  Object.assign(shell.native, { sleep: { on: (listener: typeof hear) => ((hear = listener), () => {}) } });
  const { sessionId } = await recordings.start({});
  recordings.reportPresence({ phase: "recording", elapsedMs: 1000, paused: false, pauseFailed: false });
  const asked: string[] = [];
  recordings.onPresenceCommand((command) => void asked.push(command));
  // Every answer comes after what was told before it.
  const heard = async () => {
    await recordings.listRecoverable();
    return asked.splice(0);
  };
  const stayAwake = (span: number) => {
    for (let passed = 0; passed < span; passed += 2) {
      seconds += 2;
      vi.advanceTimersByTime(2000);
    }
  };
  const sleep = (minutes: number, isSaid: boolean) => {
    if (isSaid) hear(true);
    seconds += minutes * 60;
    if (isSaid) hear(false);
    stayAwake(2);
    return heard();
  };
  await heard();
  for (const isSaid of [true, false]) {
    expect(await sleep(9, isSaid)).toEqual([]);
    stayAwake(1200);
    expect(await sleep(9, isSaid)).toEqual([]);
    // It woke by itself, and nobody was there.
    stayAwake(10);
    expect(await sleep(2, isSaid)).toEqual(["pause"]);
    expect(await sleep(200, isSaid)).toEqual(["pause"]);
    stayAwake(1200);
  }
  await recordings.finish(sessionId, 1);
});

// Only Linux has a disk that is always full.
test.skipIf(process.platform !== "linux")("a full disk leaves neither a hole nor half a piece", async () => {
  const { recordings, sound, on } = await recorder();
  const { sessionId } = await recordings.start({});
  const audio = on(sessionId, "audio");
  renameSync(audio, `${audio}.away`);
  symlinkSync("/dev/full", audio);
  expect(await failure(recordings.append(sessionId, piece("a")))).toContain("ENOSPC");
  rmSync(audio);
  // Half of it had found room.
  writeFileSync(audio, "aa");
  await recordings.append(sessionId, piece("a"));
  await recordings.append(sessionId, piece("b"));
  await recordings.finish(sessionId, 1000);
  expect(sound(sessionId)).toBe("aaaabbbb");

  // One whose first piece found no room waits for it, also after its end.
  const later = await recordings.start({});
  const place = on(later.sessionId, "audio");
  rmSync(place);
  symlinkSync("/dev/full", place);
  expect(await failure(recordings.append(later.sessionId, piece("c")))).toContain("ENOSPC");
  await recordings.finish(later.sessionId, 1000);
  await recordings.listRecoverable();
  rmSync(place);
  writeFileSync(place, "");
  await recordings.append(later.sessionId, piece("c"));
  expect(sound(later.sessionId)).toBe("cccc");
});

test("a page writes the rest of its recording, also when it has gone on to another device", async () => {
  const { recordings, sound, on, open } = await recorder();
  const { sessionId } = await recordings.start({});
  // Not even its file can be opened.
  const place = on(sessionId, "audio");
  renameSync(place, `${place}.away`);
  expect(await failure(recordings.append(sessionId, piece("a")))).toContain("ENOENT");
  await recordings.finish(sessionId, 1000);
  await recordings.listRecoverable();
  await recordings.syncContext({ ...ada, deviceSn: "SN2" });
  renameSync(`${place}.away`, place);
  await recordings.append(sessionId, piece("a"));
  expect(sound(sessionId)).toBe("aaaa");

  const { recordings: others } = await open();
  await others?.syncContext?.({ ...ada, deviceSn: "SN2" });
  expect(await failure(others?.append?.(sessionId, piece("b")))).toContain("recording scope mismatch");
});

test("while one device's meeting is recorded, those for another one can be seen, and only by their own account", async () => {
  const { recordings } = await recorder();
  const office = { ...ada, deviceSn: "SN2" };
  await recordings.syncContext(office);
  const { sessionId } = await recordings.start({});
  await recordings.append(sessionId, piece("a"));
  await recordings.finish(sessionId, 1000);
  await recordings.syncContext(ada);
  await recordings.start({});
  expect(await failure(recordings.syncContext(office))).toContain("while active");
  expect([await recordings.listRecoverable(), await failure(recordings.discard(sessionId))]).toEqual([
    [],
    expect.stringContaining("recording scope mismatch"),
  ]);
  expect(await recordings.listRecoverable(office)).toMatchObject([{ sessionId, deviceSn: "SN2" }]);
  expect(await failure(recordings.listRecoverable({ ...office, accountId: "bob" }))).toContain("scope mismatch");
  await recordings.discard(sessionId);
  expect(await recordings.listRecoverable(office)).toEqual([]);
});

// Such a place takes everything, and can't say that it is safe.
test.skipIf(process.platform !== "linux")("a piece counts once when the disk can't say that it is safe", async () => {
  const { recordings, on } = await recorder();
  const { sessionId } = await recordings.start({});
  rmSync(on(sessionId, "audio"));
  symlinkSync("/dev/null", on(sessionId, "audio"));
  await recordings.append(sessionId, piece("a"));
  const later = Date.now() + 60_000;
  const clock = vi.spyOn(Date, "now").mockReturnValue(later);
  onTestFinished(() => clock.mockRestore());
  expect(await recordings.append(sessionId, piece("b"))).toMatchObject({ bytes: 8 });
});

test("what nobody has ended is there at the next start, and keeps nobody from recording", async () => {
  const first = await recorder();
  const { sessionId } = await first.recordings.start({});
  await first.recordings.append(sessionId, piece("a"));

  // Another host on the same folder, as after a power cut.
  const next = await recorder(first.folder);
  const [left] = await next.recordings.listRecoverable();
  expect(left).toMatchObject({ sessionId, status: "ready", bytes: 4, interruptedAt: expect.any(Number) });

  const { sessionId: second } = await next.recordings.start({});
  await next.recordings.append(second, piece("b"));
  next.system.pageLost(next.window);
  await expect.poll(() => next.awake()).toEqual(["keep awake", "may sleep"]);
  const { recordings: again } = await next.open();
  const recordings = again as typeof first.recordings;
  await recordings.syncContext(ada);
  expect((await recordings.listRecoverable()).map((one) => [one.sessionId, one.status])).toEqual([
    [second, "ready"],
    [sessionId, "ready"],
  ]);
  const { sessionId: unheard } = await recordings.start({});
  await recordings.finish(unheard, 0);
  expect((await recordings.listRecoverable()).length).toBe(2);
  expect(readdirSync(join(first.folder, "meeting-recordings"))).not.toContain(unheard);
});

test("damaged records lose as little as possible", async () => {
  const first = await recorder();
  const make = async (title: string) => {
    const { sessionId } = await first.recordings.start({ title });
    await first.recordings.append(sessionId, piece("a"));
    await first.recordings.finish(sessionId, 1000);
    return sessionId;
  };
  const [whole, noManifest, otherTitle, noOwner] = [await make("a"), await make("b"), await make("c"), await make("d")];
  const uncounted = await make("e");
  const change = (id: string, name: string, fields: object) => {
    const path = first.on(id, name);
    writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), ...fields }));
  };
  change(whole, "manifest.json", { checksumRetries: 101, taskId: "t1" });
  change(whole, "owner.json", { clientKey: undefined });
  change(uncounted, "manifest.json", { bytes: 0 });
  rmSync(first.on(noManifest, "manifest.json"));
  change(otherTitle, "manifest.json", { title: "another" });
  writeFileSync(first.on(noOwner, "owner.json"), "{");
  mkdirSync(join(first.folder, "meeting-recordings", "old"));

  const { recordings } = await recorder(first.folder);
  const found = new Map((await recordings.listRecoverable()).map((one) => [one.sessionId, one]));
  const recovered = { status: "ready", bytes: 4, error: "recording metadata recovered" };
  expect([...found.keys()].toSorted()).toEqual([whole, noManifest, otherTitle, uncounted].toSorted());
  expect([whole, uncounted, noManifest, otherTitle].map((id) => found.get(id))).toMatchObject([
    { taskId: "t1", durationMs: expect.any(Number) },
    { bytes: 4 },
    { ...recovered, title: "b" },
    { ...recovered, title: "c" },
  ]);
  expect(found.get(whole)).not.toHaveProperty("checksumRetries");
  expect(readFileSync(first.on(whole, "owner.json"), "utf8")).toContain(found.get(whole)!.clientKey);
});

test("what was deleted never comes back, although the disk has kept it", async () => {
  const first = await recorder();
  const folder = join(first.folder, "meeting-recordings");
  const make = async () => {
    const { sessionId } = await first.recordings.start({});
    await first.recordings.append(sessionId, piece("a"));
    await first.recordings.finish(sessionId, 1000);
    return sessionId;
  };
  const [now, before] = [await make(), await make()];
  renameSync(folder, `${folder}.away`);
  writeFileSync(folder, "");
  await first.recordings.discard(now);
  rmSync(folder);
  renameSync(`${folder}.away`, folder);
  expect((await first.recordings.listRecoverable()).map(({ sessionId }) => sessionId)).toEqual([before]);
  await expect.poll(() => readdirSync(folder)).toEqual([before]);

  // The application ended in the middle of it.
  writeFileSync(join(folder, `${before}.discarded`), "");
  const { recordings } = await recorder(first.folder);
  expect([await recordings.listRecoverable(), readdirSync(folder)]).toEqual([[], []]);
});

test("a chosen file becomes a recording, unless it can't be one", async () => {
  const { recordings, answers, folder, sound } = await recorder();
  const choose = async (name: string, content: string, ...meeting: string[]) => {
    writeFileSync(join(folder, name), content);
    answers.choose.push([join(folder, name)]);
    return recordings.selectAudio(...meeting).catch((error: Error) => error.message);
  };
  const made = await choose("Talk.MP3", "sound");
  expect(made).toMatchObject({ title: "Talk", mimeType: "audio/mpeg", status: "ready", uploadFilename: "Talk.mp3" });
  expect(sound((made as { sessionId: string }).sessionId)).toBe("sound");
  expect([await choose("a.aac", "sound"), await choose("b.wav", ""), await recordings.selectAudio()]).toEqual([
    expect.stringContaining("unsupported audio format"),
    expect.stringContaining("invalid audio file"),
    null,
  ]);
  // One that was being copied when the application was killed is none.
  const left = join(folder, "meeting-recordings", randomUUID());
  mkdirSync(left);
  writeFileSync(join(left, "audio.new"), "so");
  expect([(await recordings.listRecoverable()).length, existsSync(left)]).toEqual([1, false]);
  // Whoever brings recordings home never sees it without its meeting, and would make another one.
  expect(await choose("Roof.mp3", "sound", "m1", "/old.mp3")).toMatchObject({
    meetingId: "m1",
    replacesAudio: "/old.mp3",
  });
});
