import { expect, onTestFinished, test, vi } from "vitest";
import type { RecordingSnapshot } from "#shared/recordings.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { useMeetingRecorder } from "../recorder/state.ts";
import { useMeetingUploads } from "./state.ts";
import { startUploads, uploadNow } from "./uploads.ts";

const KEYS = { clientKey: crypto.randomUUID(), sessionId: crypto.randomUUID() };
const recordingFor = (deviceSn: string, meetingId: string) => {
  const recording = { ...KEYS, deviceSn, meetingId, title: "Roof", startedAt: 1, durationMs: 1000, bytes: 13 };
  return { ...recording, status: "ready" } as unknown as RecordingSnapshot;
};

test.each([
  ["goes where it is when that is another one", 5, undefined, "sent to a meeting of its own"],
  ["leaves this computer when that is this very one", 13, undefined, "discarded"],
  ["leaves this computer when it was sent there and is kept in another format", 5, 0, "discarded"],
  ["goes where it is when what has come to that meeting is shorter", 5, -8, "sent to a meeting of its own"],
])("a recording whose meeting has a sound by now %s", async (_, size, longer, outcome) => {
  const { device } = await connectedPage();
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const { id } = await client.createMeeting({ title: "Roof", client_key: KEYS.clientKey, started_at: 1 });
  await client.uploadMeetingAudio(id, new File(["phone"], "sound.webm"));
  const data = { path: "/data/Records/sound.webm", is_dir: false, size };
  const { duration_sec: heard } = await client.getMeeting(id);
  device.fail("POST /api/v1/file/detail", { status: 200, json: { code: 200, data } });

  const { promise, resolve } = Promise.withResolvers<string>();
  const recording = {
    ...KEYS,
    deviceSn: device.sn,
    meetingId: id,
    title: "Roof",
    startedAt: 1,
    durationMs: 1000,
    bytes: 13,
    status: "ready",
    ...(longer !== undefined && { sentTo: id, durationMs: 1000 * (heard - longer) }),
  };
  const recordings = {
    bindMeeting: async (_session: string, meetingId: string) => ({ ...recording, meetingId }),
    upload: async ({ meetingId }: { meetingId: string }) => {
      resolve(meetingId === id ? "sent into that meeting" : "sent to a meeting of its own");
      return { ok: true, meeting: {} };
    },
    discard: async () => resolve("discarded"),
  };
  globalThis.desktop = { ...globalThis.desktop, recordings } as never;
  useMeetingRecorder.setState({ recoverable: [recording as unknown as RecordingSnapshot] });
  onTestFinished(() => {
    useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true);
    useMeetingUploads.setState(useMeetingUploads.getInitialState(), true);
  });
  uploadNow(KEYS.sessionId);
  expect(await promise).toBe(outcome);
});

test("a recording for one device never begins a meeting on another one that the page works with by now", async () => {
  const { device } = await connectedPage();
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const { promise: isSent, resolve } = Promise.withResolvers<void>();
  const recordings = {
    bindMeeting: async () => undefined,
    upload: async () => {
      resolve();
      return { ok: true, meeting: {} };
    },
  };
  globalThis.desktop = { ...globalThis.desktop, recordings } as never;
  onTestFinished(() => {
    useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true);
    useMeetingUploads.setState(useMeetingUploads.getInitialState(), true);
  });
  const wait = (title: string, deviceSn: string) => {
    const ids = { sessionId: crypto.randomUUID(), clientKey: crypto.randomUUID() };
    const recording = { ...ids, deviceSn, title, startedAt: 1, durationMs: 1000, bytes: 13, status: "ready" };
    useMeetingRecorder.setState({ recoverable: [recording as unknown as RecordingSnapshot] });
    uploadNow(ids.sessionId);
  };
  wait("For the office", "MVT-OFFICE");
  wait("For home", device.sn);
  await isSent;
  const titles = (await client.listMeetings(100, 0, "", true)).map(({ title }) => title);
  expect([titles.includes("For home"), titles.includes("For the office")]).toEqual([true, false]);
});

test("the device hears of a recording whose file is gone, so that no other computer waits for it", async () => {
  const { device } = await connectedPage();
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const { id: meetingId } = await client.createMeeting({ title: "Roof", started_at: 1 });
  const recordings = { upload: async () => ({ ok: false, code: "source_missing" }) };
  globalThis.desktop = { ...globalThis.desktop, recordings } as never;
  onTestFinished(() => {
    useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true);
    useMeetingUploads.setState(useMeetingUploads.getInitialState(), true);
  });
  const recording = recordingFor(device.sn, meetingId);
  useMeetingRecorder.setState({ recoverable: [recording] });
  uploadNow(KEYS.sessionId);
  await expect.poll(async () => (await client.getMeeting(meetingId)).error_code).toBe("client_source_unreadable");
});

test("a recording waits no longer than its device is away, also when that comes back to where it was", async () => {
  const { device } = await connectedPage();
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const { id: meetingId } = await client.createMeeting({ title: "Roof", started_at: 1 });
  const recording = recordingFor(device.sn, meetingId);
  const upload = vi.fn(async () => ({ ok: false, code: "offline" }));
  globalThis.desktop = { ...globalThis.desktop, recordings: { upload } } as never;
  onTestFinished(() => {
    useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true);
    useMeetingUploads.setState(useMeetingUploads.getInitialState(), true);
  });
  useMeetingRecorder.setState({ recoverable: [recording] });
  startUploads();
  const retry = () => useMeetingUploads.getState().retries[KEYS.sessionId];
  await expect.poll(() => retry()?.attempt).toBe(1);
  const dueAt = retry()?.dueAt ?? 0;
  useConnectionStore.setState({ phase: "failed" });
  useConnectionStore.setState({ phase: "connected" });
  await expect.poll(() => retry()?.attempt).toBe(2);
  expect(Date.now()).toBeLessThan(dueAt);
});
