import { t } from "#src/i18n/meeting.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";
import { recordingScopeNow } from "./context.ts";
import { discardLocalRecording } from "./recordings.ts";

/** Deletes what is over of a recording, whichever device the page works with by now. The user may have deleted some already. */
export async function discardParts(parts: readonly string[], deviceSn: string): Promise<void> {
  const scope = recordingScopeNow();
  try {
    for (const part of parts) {
      // The host lets go only of what was asked for last, and each deletion asks for the list on show.
      const waiting = scope && (await desktop()?.recordings?.listRecoverable?.({ ...scope, deviceSn }));
      const recording = waiting?.find(({ sessionId }) => sessionId === part);
      if (recording) await discardLocalRecording(recording);
    }
  } catch (error) {
    console.warn("[meeting] the parts of a recording couldn't be found:", error);
    tellUser("error", t("meeting:discardRecordingFailed"));
  }
}
