import { join } from "node:path";
import type { Off, ShellWindow } from "#platform/shell.ts";
import { meetingRecordingCalls, recordingCalls } from "#shared/bridge/recording-calls.ts";
import type { Events } from "../bridge/serve.ts";
import type { Feature } from "../host.ts";
import { isSameScope, RecordingContexts } from "./contexts.ts";
import { GrowingUploads } from "./growing-upload.ts";
import { onLongSleep } from "./long-sleep.ts";
import { recordingOperations } from "./operations.ts";
import { RecordingPresence } from "./presence.ts";
import { serveSound } from "./serve-sound.ts";
import { Capture, isCapturing } from "./sessions/capture.ts";
import { RecordingSessions } from "./sessions/sessions.ts";
import { serveSystemAudio } from "./system-audio.ts";
import { streamOperation, uploadOperation } from "./upload-operation.ts";

/** Keeps the recordings of meetings on this computer until their device has them. */
export const meetingRecording: Feature = ({
  shell,
  serve,
  folder,
  log,
  owedWrites,
  main,
  windows,
  tray,
  quit,
  account,
  devices,
  native,
  transfers,
}) => {
  const sessions = new RecordingSessions(join(folder, "meeting-recordings"), log, owedWrites);
  const captured = () => [...sessions.known].filter((session) => session.capturedBy && isCapturing(session));
  const contexts = new RecordingContexts((scope) => captured().some(({ owner }) => isSameScope(owner, scope)));

  /** The computer stays awake for a recording. When it is closed all the same, the meeting is over by its next start. */
  const watch = (): Off => {
    const ends = [
      shell.native.keepAwake?.hold("system"),
      onLongSleep(shell.native.sleep, () => presence.command("pause")),
    ];
    return () => ends.forEach((end) => end?.());
  };
  let watched: Off | undefined;
  const waiting = new Set<() => void>();
  const changed = () => {
    if (captured().length) {
      watched ??= watch();
      return;
    }
    watched?.();
    watched = undefined;
    for (const over of waiting) over();
    waiting.clear();
  };
  const capture = new Capture(sessions, log, changed);
  serveSystemAudio(serve, shell.native.computerSound, log);
  serveSound(shell, sessions, ({ owner }) => owner.accountId === account.currentDesktopNotificationSession()?.ownerId);

  const growing = new GrowingUploads({ transfers, native, devices, account, log, sessions });
  serve(meetingRecordingCalls, {
    startStreamUpload: streamOperation({ sessions, contexts, growing, devices, account, log }),
  });

  const events: Events<(typeof recordingCalls)["members"]> = serve(recordingCalls, {
    ...recordingOperations({ shell, account, sessions, contexts, capture, growing, changed, log }),
    upload: uploadOperation({ sessions, contexts, growing, devices, account, log }, () => events.onUploadProgress),
    reportPresence: (report, caller) => presence.report(report, caller),
    reportLevels: (levels, { window }) => presence.hear(levels, window),
  });
  const presence = new RecordingPresence({ shell, serve, main, windows, tray, log, folder }, events);
  quit.addStep("recording widget", () => presence.end());

  const isRecording = (window: ShellWindow) => captured().some(({ capturedBy }) => capturedBy === window.page);
  main.isNeeded = () => main.current !== undefined && isRecording(main.current);
  // A window that is closed in the middle of a meeting goes out of sight, and the recording goes on.
  main.onClose((close, window) => {
    if (!isRecording(window)) return;
    close.refuse();
    main.putAway(window);
  });

  // The page has the last second of it.
  quit.endBefore(async () => {
    const window = main.current;
    if (!window || !isRecording(window)) return;
    const over = new Promise<void>((resolve) => waiting.add(resolve));
    presence.command("finish");
    await over;
  });
};
