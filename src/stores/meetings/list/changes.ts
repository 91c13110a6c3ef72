import { t } from "#src/i18n/meeting.ts";
import { normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { changeFailureText, type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { isUnclear, removed, settled } from "#src/services/local-server/settled.ts";
import { isRecord } from "#shared/readers.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { meetingList, useMeetingList } from "./list.ts";

const MEETING_RETRY_IN_PROGRESS_CODE = 97001;

/** Runs it with the connected device and tells the user if it fails. Answers whether it worked. */
async function change(failure: string, work: (client: LocalServerClient) => Promise<void>): Promise<boolean> {
  const client = getCurrentLocalServerClient();
  try {
    if (!client) throw new Error("there is no device");
    await work(client);
    meetingList.changed();
    return true;
  } catch (error) {
    console.warn("[meeting] a change failed:", error);
    tellUser("error", changeFailureText(error, failure), { cause: error });
    return false;
  }
}

export const renameMeeting = (id: string, title: string): Promise<boolean> =>
  change(t("meeting:renameFailed"), async (client) => {
    const find = async () => {
      const now = await client.getMeeting(id);
      return now.title === title ? now : undefined;
    };
    meetingList.put(await settled(() => client.updateMeeting(id, { title, title_source: "manual" }), find));
  });

const isGone = (error: unknown): boolean => error instanceof LocalServerError && error.httpStatus === 404;

/** What was transcribed anew, the latest first: the list shows only its successor. */
async function replacedBy(client: LocalServerClient, id: string): Promise<string[]> {
  const { meetings, opened } = useMeetingList.getState();
  const find = async (wanted: string) =>
    [...meetings, opened].find((one) => one?.id === wanted) ??
    (await client.getMeeting(wanted).catch((error: unknown) => {
      if (!isGone(error)) throw error;
    }));
  const found: string[] = [];
  for (let one = await find(id); one?.status === "done" && one.retry_of; one = await find(one.retry_of)) {
    if (found.includes(one.retry_of)) break;
    found.push(one.retry_of);
  }
  return found;
}

export const deleteMeeting = (id: string): Promise<boolean> =>
  change(t("meeting:deleteFailed"), async (client) => {
    // The one that hides the others goes last.
    for (const one of [...(await replacedBy(client, id)).toReversed(), id]) {
      await removed({
        remove: () => client.deleteMeeting(one),
        read: () => client.getMeeting(one),
        isMissing: isGone,
      });
      meetingList.remove(one);
    }
  });

const runs = new OneForAll<boolean>();

/** Each run costs something: a second press means the same one. */
export const processAgain = (id: string): Promise<boolean> =>
  runs.run(id, () =>
    change(t("meeting:processingFailedAgain"), async (client) => {
      const { meetings, opened } = useMeetingList.getState();
      const before = [...meetings, opened].find((one) => one?.id === id)?.status ?? "failed";
      const find = async () => {
        const now = await client.getMeeting(id);
        return now.status === before ? undefined : now;
      };
      meetingList.put(await settled(() => client.retryMeeting(id), find));
    }),
  );

/** Each run costs something, so an order whose answer was lost is never given again before a look at what there is. */
const ordered = new Set<string>();

export async function processAsNew(id: string): Promise<void> {
  if (ordered.has(id)) return;
  ordered.add(id);
  try {
    const isRunning = await change(t("meeting:processingFailedAgain"), async (client) => {
      try {
        meetingList.put(await client.retryMeetingAsNew(id));
      } catch (error) {
        const child = error instanceof LocalServerError && error.code === MEETING_RETRY_IN_PROGRESS_CODE;
        const known = child && isRecord(error.data) ? normalizeMeeting(error.data["meeting"]) : undefined;
        if (known) {
          meetingList.put(known);
          return;
        }
        if (!child && !isUnclear(error)) throw error;
        await meetingList.refresh();
        const runs = useMeetingList.getState().meetings.some((one) => one.retry_of === id && one.status !== "failed");
        if (!runs) throw error;
      }
    });
    // The new run is a meeting of its own, which a page with the old one doesn't show.
    if (isRunning) tellUser("success", t("meeting:processingAgain"));
  } finally {
    ordered.delete(id);
  }
}
