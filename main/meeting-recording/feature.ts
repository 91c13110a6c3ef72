import { join } from "node:path";
import type { Off } from "#platform/shell.ts";
import { recordingCalls } from "#shared/bridge/recording-calls.ts";
import type { Feature } from "../host.ts";
import { isSameScope, RecordingContexts } from "./contexts.ts";
import { recordingOperations } from "./operations.ts";
import { Capture, isCapturing } from "./sessions/capture.ts";
import { RecordingSessions } from "./sessions/sessions.ts";

/** Keeps the recordings of meetings on this computer until their device has them. */
export const meetingRecording: Feature = ({ shell, serve, folder, log }) => {
  const sessions = new RecordingSessions(join(folder, "meeting-recordings"), log);
  const captured = () => [...sessions.known].filter((session) => session.capturedBy && isCapturing(session));
  let awake: Off | undefined;
  const changed = () => {
    if (captured().length) awake ??= shell.native.keepAwake?.hold("system");
    else {
      awake?.();
      awake = undefined;
    }
  };
  const contexts = new RecordingContexts((scope) => captured().some(({ owner }) => isSameScope(owner, scope)));
  const capture = new Capture(sessions, log, changed);
  serve(recordingCalls, {
    ...recordingOperations({ shell, sessions, contexts, capture, changed, log }),
    reportPresence: () => {},
    reportLevels: () => {},
  });
};
