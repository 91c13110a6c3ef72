import type { RecordingSnapshot } from "#shared/recordings.ts";
import { beginRecordImportTracking, importsUnderWay } from "#src/services/tracking/recordings.ts";
import { t } from "#src/i18n/meeting.ts";
import { bindingOf, deviceBindingName } from "#src/services/devices/index.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { desktop } from "#src/utils/desktop.ts";
import { lastingAction, takeBackNotice, tellUser } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { useRelayStore } from "../../relay/index.ts";
import { tellAbandoned } from "../uploads/abandoned.ts";
import { recordingScopeNow, syncRecordingContext } from "./context.ts";
import { isRecordingActive, useMeetingRecorder as store } from "./state.ts";
import { tellOutside } from "./tell-outside.ts";
import { forgetUnwritten, WRITE_NOTICE } from "./unwritten.ts";

/** Asks the host anew which recordings wait on this computer. */
export async function refreshRecordings(): Promise<void> {
  const { syncContext, listRecoverable } = desktop()?.recordings ?? {};
  if (!syncContext || !listRecoverable) return;
  try {
    const scope = recordingScopeNow();
    await syncRecordingContext({ syncContext }).catch((error: unknown) => {
      // The host stays with the device for which it records. What waits for this one can be asked for all the same.
      if (!isRecordingActive(store.getState())) throw error;
    });
    const recoverable = scope ? await listRecoverable(scope) : [];
    store.setState({ recoverable, revision: store.getState().revision + 1 });
  } catch (error) {
    console.warn("[meeting] the recordings of this computer couldn't be listed:", error);
  }
}

/** One of them has changed, and the host says how. */
export function showRecording(recording: RecordingSnapshot): void {
  store.setState(({ recoverable }) => ({
    recoverable: recoverable?.map((one) => (one.sessionId === recording.sessionId ? recording : one)) ?? null,
  }));
}

const refusals: [part: string, text: () => string][] = [
  ["unsupported audio format", () => t("meeting:importUnsupported")],
  ["invalid audio file", () => t("meeting:importEmpty")],
];

/** The user chooses a sound file, which then waits like a recording: for a new meeting, or for the one that gets it. */
export async function importRecording(
  meeting?: Pick<Meeting, "id" | "audio_path">,
  arrived?: (id: string) => void,
): Promise<void> {
  const { syncContext, selectAudio, bindMeeting } = desktop()?.recordings ?? {};
  if (!syncContext || !selectAudio) return;
  try {
    if (!(await syncRecordingContext({ syncContext }))) {
      tellUser("warning", t("meeting:noDevice"));
      return;
    }
    const imported = beginRecordImportTracking("recording_list");
    const replacesAudio = meeting?.audio_path || undefined;
    const chosen = await selectAudio(meeting?.id, replacesAudio);
    if (!chosen) return;
    // An older host hasn't heard for which meeting it is.
    if (meeting && chosen.meetingId === undefined)
      await bindMeeting?.(chosen.sessionId, meeting.id, undefined, replacesAudio);
    importsUnderWay.set(chosen.sessionId, (heard) => {
      imported(heard);
      arrived?.(String(heard.id));
    });
    await refreshRecordings();
  } catch (error) {
    const { message } = error as Error;
    const text = refusals.find(([part]) => message.includes(part))?.[1] ?? (() => t("meeting:importFailed"));
    console.warn("[meeting] a file couldn't be imported:", error);
    tellUser("error", text());
  }
}

export async function discardLocalRecording(recording: RecordingSnapshot): Promise<void> {
  const { sessionId } = recording;
  try {
    await desktop()?.recordings?.discard?.(sessionId);
    void tellAbandoned(recording);
    if (forgetUnwritten(sessionId)) tellUser("info", t("meeting:recordingDeleted"), { id: WRITE_NOTICE });
  } catch (error) {
    console.warn("[meeting] a recording couldn't be deleted:", error);
    tellUser("error", t("meeting:discardRecordingFailed"));
  }
  await refreshRecordings();
}

/** It is safe here, though its device is away, or the page has gone on to another one. */
export function tellOfWaiting({ deviceSn }: RecordingSnapshot): void {
  const device = bindingOf(useRelayStore.getState().devices, deviceSn);
  const name = device && deviceBindingName(device);
  tellUser("info", name ? t("meeting:savedFor", { device: name }) : t("meeting:savedForLater"));
}

export const INTERRUPTED_NOTICE = "meeting-interrupted";

/** How long after it a meeting may still be going on. */
const RECENT_MS = 3 * 3600_000;

/** A recording that nobody ended has to be told of at once: the user believes that it runs. */
export async function tellOfInterrupted(): Promise<void> {
  await refreshRecordings();
  const { recoverable } = store.getState();
  const isRecent = ({ interruptedAt = 0, startedAt, durationMs }: NonNullable<typeof recoverable>[number]) =>
    interruptedAt > 0 && Date.now() - startedAt - durationMs < RECENT_MS && !wasTold(interruptedAt);
  const ended = recoverable?.find(isRecent);
  if (ended) tellOfEnd(ended.sessionId);
}

/** A recording has ended by itself, and the meeting may still be going on. */
export function tellOfEnd(sessionId: string): void {
  const text = () => t("meeting:interruptedBefore");
  const { start } = store.getState();
  tellWaiting("warning", text, {
    id: INTERRUPTED_NOTICE,
    kind: "recording",
    row: () => t("meeting:rows.brokeOff"),
    action: lastingAction(
      () => t("meeting:recordAgain"),
      () => void start(),
    ),
  });
  void tellOutside(sessionId, t("meeting:recordingEndedNotificationTitle"), text());
}

const PAUSED_NOTICE = "meeting-paused";

/** The computer has slept, and who comes back to it believes that the recording runs. */
export function tellOfPause(): void {
  const text = () => t("meeting:pausedBySleep");
  const { togglePause } = store.getState();
  tellWaiting("warning", text, {
    id: PAUSED_NOTICE,
    kind: "recording",
    row: () => t("meeting:rows.paused"),
    action: lastingAction(
      () => t("meeting:resume"),
      () => void togglePause(),
    ),
  });
  const off = store.subscribe(({ phase }) => {
    if (phase === "paused") return;
    off();
    takeBackNotice(PAUSED_NOTICE);
  });
  void tellOutside("paused", t("meeting:recording"), text());
}

const TOLD = "morvane_interrupted_recording_told";

/** Each interruption is news once, also when the page is loaded again. */
function wasTold(interruptedAt: number): boolean {
  const told = Number(sessionStorage.getItem(TOLD) ?? 0);
  if (interruptedAt <= told) return true;
  sessionStorage.setItem(TOLD, String(interruptedAt));
  return false;
}
