import { snMatches } from "#shared/device-serial.ts";
import { count, flag, filledText, optional, type ReadBy, record, text } from "#shared/readers.ts";
import { t } from "#src/i18n/onboarding.ts";
import {
  deleteOwnedRecord,
  getRegion,
  readOwnedRecord,
  standingNow,
  subscribeSessionEpochBoundary,
  writeOwnedRecord,
} from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useChatStore } from "../chat/store.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { completeGuide, endGuide } from "./talk.ts";

/** What the end of a talk still owes: the device has to know that it is over, and the assistant to speak first. */
const owed = record({
  id: filledText(200),
  region: text(40),
  deviceSn: filledText(200),
  /** The talk. Absent for one that was skipped, which no chat follows. */
  talk: optional(filledText(512)),
  title: text(1000),
  /** With what the user is taken to begin. */
  hello: text(1000),
  createdAt: count,
  attempts: count,
  /** The device has said that the talk is finished. */
  isSettled: flag,
  chatId: optional(filledText(512)),
});
type Owed = ReadBy<typeof owed>;

const KEY = STORAGE_KEYS.conversationGuide;
const MOST_ATTEMPTS = 3;
/** Nobody expects to be greeted for a talk of the day before. */
const GREETING_LASTS = 86_400_000;

/** Where the computer has no room, it lasts as long as the page. */
let here: Owed | undefined;
subscribeSessionEpochBoundary(() => (here = undefined));

function keep(next: Owed): void {
  here = writeOwnedRecord(KEY, next) ? undefined : next;
}

function forget(): void {
  here = undefined;
  deleteOwnedRecord(KEY);
}

function readOwed(): Owed | undefined {
  const found = here ?? owed(readOwnedRecord(KEY));
  if (!found || found.region !== getRegion()) return undefined;
  const isLate = found.isSettled && Math.abs(Date.now() - found.createdAt) >= GREETING_LASTS;
  if (!isLate && found.attempts < MOST_ATTEMPTS) return found;
  forget();
  return undefined;
}

function change(id: string, patch: Partial<Owed>): void {
  const found = readOwed();
  if (found?.id === id) keep({ ...found, ...patch });
}

/** Notes the end of a talk, before anything is done about it: whatever ends the page now, the next one goes on. */
export function oweHandover(deviceSn: string, talk: string | undefined, isSettled = false, tool?: string): void {
  keep({
    id: `guide-welcome-${crypto.randomUUID()}`,
    region: getRegion(),
    deviceSn,
    ...(talk !== undefined && { talk }),
    title: t("onboarding:guide.chatTitle"),
    // The first task is to use what the user has just connected.
    hello: tool ? t("onboarding:guide.helloWith", { tool }) : t("onboarding:guide.hello"),
    createdAt: Date.now(),
    attempts: 0,
    isSettled,
  });
}

let running: Promise<string | undefined> | undefined;

/** Does what is owed to the connected device, and answers the chat in which the assistant speaks. Never fails. */
export function handOver(): Promise<string | undefined> {
  running ??= handOverOnce()
    .catch((error: unknown) => {
      console.warn("[guide] the handover waits for the next connection:", error);
      return undefined;
    })
    .finally(() => {
      running = undefined;
    });
  return running;
}

async function handOverOnce(): Promise<string | undefined> {
  const due = readOwed();
  const client = getCurrentLocalServerClient();
  if (!due || !client || !snMatches(client.deviceSn, due.deviceSn)) return undefined;
  const { isOver } = standingNow();
  const isCurrent = () => !isOver() && readOwed()?.id === due.id;
  if (due.talk === undefined) {
    await endGuide(client);
    if (isCurrent()) forget();
    return undefined;
  }
  if (!due.isSettled) {
    const outcome = await completeGuide(client, due.talk);
    if (!isCurrent() || outcome === "unknown") return undefined;
    if (outcome === "open") {
      forget();
      return undefined;
    }
    change(due.id, { isSettled: true });
  }
  const { createSession, sendMessage } = useChatStore.getState();
  const chatId =
    due.chatId ?? (await createSession("main", { title: due.title, activate: false, preserveLastConversation: true }));
  if (!isCurrent()) return undefined;
  change(due.id, { chatId, attempts: due.attempts + 1 });
  // The same id again is the same message, so that a repeated greeting is one.
  const sent = await sendMessage(due.hello, "main", undefined, {
    targetConversationId: chatId,
    preserveActiveConversation: true,
    includePendingAttachments: false,
    quotes: null,
    skipHostContext: true,
    entryId: "guide_ai",
    clientMsgId: due.id,
    context: [{ kind: "guide_ai", ref: { onboarding_session_id: due.talk } }],
  });
  const message = useChatStore.getState().messagesByConv[chatId]?.findLast(({ id }) => id === sent?.userMsgId);
  if (isCurrent() && message && message.userStatus !== "failed") forget();
  return chatId;
}

export const isHandoverOwed = (deviceSn: string): boolean => snMatches(readOwed()?.deviceSn, deviceSn);
