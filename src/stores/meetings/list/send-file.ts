import { cut } from "#shared/cut.ts";
import { beginRecordImportTracking } from "#src/services/tracking/recordings.ts";
import { IMPORTED } from "#shared/recordings.ts";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { t } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { sourceMtimeSeconds } from "#src/services/local-server/domains/meetings.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type DeviceWork, workWith } from "#src/stores/connection/device-work.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";
import { importRecording } from "../recorder/recordings.ts";
import { without } from "#src/utils/without.ts";
import { useMeetingUploads } from "../uploads/state.ts";
import { meetingList } from "./list.ts";

const LONGEST_TITLE = 100;
const ENDING = /\.[^.]*$/;

/** The name of a file as the title of its meeting. */
export const titleOfFile = (name: string): string => cut(name.replace(ENDING, "").trim(), LONGEST_TITLE);

/** The key lets the device know it again when its answer was lost. */
function createFor(work: DeviceWork, file: File): Promise<Meeting> {
  const body = {
    title: titleOfFile(file.name),
    title_source: "manual",
    summary_lang: getCurrentResolvedLanguage(),
    client_key: crypto.randomUUID(),
  };
  return work.through((way) => way.createMeeting(body));
}

function showProgress(id: string, fraction: number | undefined): void {
  useMeetingUploads.setState(({ running }) => ({
    running: fraction === undefined ? without(running, id) : { ...running, [id]: fraction },
  }));
}

/** Answers the meeting with its sound. When the answer was lost, the device knows whether it has it. */
async function upload(work: DeviceWork, { id, audio_path: before }: Meeting, file: File): Promise<Meeting> {
  const isOnlyCut = work.overCuts();
  const tell = (fraction: number) => showProgress(id, fraction);
  for (;;)
    try {
      return await work.now().uploadMeetingAudio(id, file, tell, sourceMtimeSeconds(file.lastModified));
    } catch (error) {
      const mayGoOn = await isOnlyCut(error);
      const meeting = await work.through((way) => way.getMeeting(id)).catch(() => undefined);
      if (meeting?.audio_path && meeting.audio_path !== before) return meeting;
      if (!mayGoOn || !meeting) throw error;
    }
}

/**
 * The user chooses a sound file: for a new meeting, or for one that lacks its sound or gets another one. `arrived` hears of
 * the meeting that has it.
 */
export function importSound(receiving?: Meeting, arrived?: (id: string) => void): void {
  if (desktop()?.recordings?.selectAudio) {
    void importRecording(receiving, arrived);
    return;
  }
  const field = document.createElement("input");
  field.type = "file";
  field.accept = Object.keys(IMPORTED).join();
  field.addEventListener("change", () => field.files?.[0] && void sendSoundFile(field.files[0], receiving, arrived));
  field.click();
}

/** Without the application there is no copy that would outlive this page. */
async function sendSoundFile(file: File, receiving?: Meeting, arrived?: (id: string) => void): Promise<void> {
  const client = getCurrentLocalServerClient();
  const ending = ENDING.exec(file.name.toLowerCase())?.[0] ?? "";
  if (!client || !file.size || !(ending in IMPORTED)) {
    tellUser(
      "error",
      t(!client ? "meeting:noDevice" : file.size ? "meeting:importUnsupported" : "meeting:importEmpty"),
    );
    return;
  }
  const work = workWith(client);
  const { isOver } = work;
  const imported = beginRecordImportTracking("recording_list");
  let meeting = receiving;
  try {
    meeting ??= await createFor(work, file);
    if (isOver()) return;
    showProgress(meeting.id, 0);
    meetingList.put(meeting);
    const heard = await upload(work, meeting, file);
    if (!isOver()) meetingList.put(heard);
    imported(heard);
    if (!isOver()) arrived?.(heard.id);
  } catch (error) {
    console.warn("[meeting] audio import failed:", error);
    if (isOver()) return;
    tellUser("error", t("meeting:importFailed"), { cause: error });
    // One that was made for this file alone is of no use without it.
    if (meeting && !receiving) await forget(work.now(), meeting.id);
  } finally {
    if (meeting) showProgress(meeting.id, undefined);
  }
}

async function forget(client: LocalServerClient, id: string): Promise<void> {
  try {
    const { audio_path } = await client.getMeeting(id);
    if (audio_path) return;
    await client.deleteMeeting(id);
    meetingList.remove(id);
  } catch (error) {
    // It stays in the list, where the user can choose the file again or delete it.
    console.warn("[meeting] an empty meeting couldn't be deleted:", error);
  }
}
