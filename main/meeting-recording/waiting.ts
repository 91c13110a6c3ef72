import { constants } from "node:fs";
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { Shell } from "#platform/shell.ts";
import type { recordingCalls } from "#shared/bridge/recording-calls.ts";
import type { Handlers } from "../bridge/serve.ts";
import type { Host } from "../host.ts";
import { isCapturing } from "./sessions/capture.ts";
import { sanitizeRecordTitle, uploadNameOf } from "./sessions/file-names.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

type Around = {
  shell: Pick<Shell, "dialogs">;
  account: Pick<Host["account"], "currentDesktopNotificationSession">;
  sessions: RecordingSessions;
  discard: (session: RecordingSession) => Promise<void>;
};
type Calls = Handlers<(typeof recordingCalls)["members"]>;

/** Makes something under the first name that is free: "Roof", "Roof (2)" and so on. */
async function underFreeName(name: string, make: (name: string) => Promise<unknown>): Promise<string> {
  const ending = extname(name);
  for (let count = 1; ; count++) {
    const free = count === 1 ? name : `${basename(name, ending)} (${count})${ending}`;
    try {
      await make(free);
      return free;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

/** What waits for the account's devices, whichever it has by now: one that has left it never takes its recordings. */
export function waitingOperations({
  shell,
  account,
  sessions,
  discard,
}: Around): Pick<Calls, "listWaiting" | "saveWaiting" | "deleteWaiting"> {
  const waiting = async (deviceSn?: string) => {
    const accountId = account.currentDesktopNotificationSession()?.ownerId;
    return (await sessions.loadAll()).filter(
      (session) =>
        session.owner.accountId === accountId &&
        (deviceSn === undefined || session.owner.deviceSn === deviceSn) &&
        session.manifest.bytes > 0 &&
        !isCapturing(session),
    );
  };
  return {
    listWaiting: async () => (await waiting()).map(({ owner }) => owner.deviceSn),
    saveWaiting: async ({ deviceSn, title, name, text }, { window }) => {
      const place = await shell.dialogs.chooseFolder({ title, parent: window });
      if (place === undefined) return false;
      const made = await underFreeName(sanitizeRecordTitle(name) || deviceSn, (free) => mkdir(join(place, free)));
      const folder = join(place, made);
      try {
        if (text) await writeFile(join(folder, `${made}.txt`), text, { flag: "wx" });
        for (const { owner, manifest } of await waiting(deviceSn)) {
          const sound = sessions.files.audio(owner.sessionId);
          await underFreeName(uploadNameOf(manifest), (free) =>
            copyFile(sound, join(folder, free), constants.COPYFILE_EXCL),
          );
        }
      } catch (error) {
        // A part of it would pass for all.
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      return true;
    },
    deleteWaiting: async (deviceSn) => {
      for (const session of await waiting(deviceSn)) await discard(session);
      return true;
    },
  };
}
