import { expect, onTestFinished, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { type Notice, showNoticesWith } from "#src/utils/notices.ts";
import { recordingScopeNow } from "./context.ts";
import { discardParts } from "./discard-parts.ts";
import { importRecording, refreshRecordings, tellOfPause } from "./recordings.ts";
import type { Recordings } from "./recorded-part.ts";
import { useMeetingRecorder } from "./state.ts";

test.each([
  ["a host that binds it by itself", { meetingId: "m1" }, []],
  ["an older host", {}, [["r1", "m1", undefined, "/old.mp3"]]],
])("a sound file chosen for a meeting gets there with %s", async (_, known, expected) => {
  await connectedPage();
  const bound: unknown[][] = [];
  const recordings = {
    syncContext: async () => {},
    selectAudio: async () => ({ sessionId: "r1", ...known }),
    bindMeeting: async (...given: unknown[]) => void bound.push(given),
    listRecoverable: async () => [],
  };
  globalThis.desktop = { ...globalThis.desktop, recordings } as never;
  onTestFinished(() => useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true));
  await importRecording({ id: "m1", audio_path: "/old.mp3" });
  expect(bound).toEqual(expected);
});

test("all parts of a recording are deleted, also when the page works with another device by now", async () => {
  await connectedPage();
  onTestFinished(() => useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true));
  const recordings = globalThis.desktop!.recordings as Recordings;
  const office = { ...recordingScopeNow()!, deviceSn: "MVT-OFFICE" };
  await recordings.syncContext({ ...office, sessionEpoch: 1 });
  const parts: string[] = [];
  for (let part = 0; part < 2; part++) {
    const { sessionId } = await recordings.start({});
    await recordings.append(sessionId, new Uint8Array([1]));
    await recordings.finish(sessionId, 1000);
    parts.push(sessionId);
  }
  await refreshRecordings();
  expect(useMeetingRecorder.getState().recoverable).toEqual([]);
  await discardParts(parts, office.deviceSn);
  expect(await recordings.listRecoverable(office)).toEqual([]);
});

test("a recording that rests without its user says so until it goes on", () => {
  const shown = new Map<string, Notice>();
  const show = (_: string, notice: Notice = {}) => shown.set(notice.id ?? "", notice);
  onTestFinished(showNoticesWith({ info: show, warning: show, error: show, dismiss: (id) => shown.delete(id) }));
  onTestFinished(() => useMeetingRecorder.setState(useMeetingRecorder.getInitialState(), true));
  useMeetingRecorder.setState({
    phase: "paused",
    togglePause: async () => useMeetingRecorder.setState({ phase: "recording" }),
  });
  tellOfPause();
  const [notice] = shown.values();
  expect(notice?.duration).toBe(Infinity);
  notice?.action?.onClick();
  expect([useMeetingRecorder.getState().phase, shown.size]).toEqual(["recording", 0]);
});
