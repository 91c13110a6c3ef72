import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { storage } from "#src/utils/storage/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { isListed } from "../account-events/refreshes.ts";
import { blockForTurn, hasBlockerRoom } from "../delivery/blockers.ts";
import { chatFlows } from "../flows.ts";
import { queuesLeftBehind } from "../queue/left-behind.ts";
import { sendQueuesSoon } from "../queue/send-later.ts";
import { asNextTurn, hasQueueRoom, LEAVES_BY_ITSELF_MS, waitingMessages, withQueue } from "../queue/waiting.ts";
import { fromKept, toKeep } from "../reference-places.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { takeUnsentAlong } from "../sessions/deletion.ts";
import { noticeGoneAgents } from "../sessions/missed-deletions.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, isUserMessage } from "../turns.ts";
import { isAt, type Kept, KEY, placeNow, readKept } from "./unsent-entry.ts";
import { openWindows, standOpen, tellsWhatIsOpen, whenClosed, WINDOW } from "./open-windows.ts";

/**
 * What the user has sent and the device doesn't have for certain is also kept on this computer. When its window is
 * gone, crashed or loaded anew, the next one has it: what waited or was on its way waits there and leaves by itself, by
 * the id that it had, so that it never runs twice. What had failed, and answers to a turn, are left to the user.
 */
const MOST_KEPT = 100;
const SETTLE_MS = 1000;
const AGAIN_MS = 2000;

/** What only this window has, because the storage was full. Its text has left the draft already. */
let owed: readonly Kept[] = [];
let nextTry: ReturnType<typeof setTimeout> | undefined;

/** Windows share the entry, so a change is made to what stands there now. On a full storage it is tried until there is room. */
function changeKept(change: (kept: Kept[]) => Kept[]): void {
  clearTimeout(nextTry);
  try {
    const before = readKept();
    const after = change([...before, ...owed]).slice(-MOST_KEPT);
    const stored = new Set(before.map(({ message }) => message.id));
    owed = after.filter(({ message }) => !stored.has(message.id));
    if (after.length === 0) storage.delete(KEY);
    else if (after.length !== before.length || after.some((one, at) => one !== before[at]))
      storage.setObject(KEY, after);
    owed = [];
    nextTry = undefined;
  } catch (error) {
    // Said at each try, it would soon be all that the log has.
    if (nextTry === undefined) console.warn("[chat] an unsent message can't be kept on this computer yet:", error);
    nextTry = setTimeout(settle, AGAIN_MS);
  }
}

/** Ids of the messages that this window keeps. */
const own = new Set<string>();

export function keepUnsent(convId: string, message: Message): void {
  const place = placeNow();
  if (!place) return;
  own.add(message.id);
  const attachments = message.attachments?.map(toKeep);
  const kept = {
    ...place,
    at: Date.now(),
    window: WINDOW,
    convId,
    message: { ...message, ...(attachments && { attachments }) },
  };
  changeKept((all) => [...all, withPlaceInQueue(kept)]);
}

/** A remark for a running turn isn't sent before the turn has taken it up; until then it keeps its place in the queue. */
function withState(kept: Kept, { steerTurnId, userStatus, isRefused }: Message): Kept {
  return withChanges(kept, { message: withChanges(kept.message, { steerTurnId, userStatus, isRefused }) });
}

function withPlaceInQueue(kept: Kept): Kept {
  const place = useChatStore.getState().messageQueue[kept.convId]?.indexOf(kept.message.id) ?? -1;
  const waitsAt = place < 0 ? undefined : place;
  const running = getTurnIdForConv(kept.convId);
  const behind = waitsAt === undefined || !running || isPendingTurn(running) ? undefined : running;
  return waitsAt === kept.waitsAt && behind === kept.behind ? kept : withChanges(kept, { waitsAt, behind });
}

/** Lets go of what the device has by now, and of what the user has taken back or deleted with its conversation. */
function settle(): void {
  const state = useChatStore.getState();
  const place = placeNow();
  changeKept((all) =>
    all.flatMap((kept) => {
      if (!own.has(kept.message.id) || !isAt(kept, place)) return [kept];
      const messages = state.messagesByConv[kept.convId];
      // A conversation that isn't here has no queue here either; what waited there still does.
      if (!messages && !state.locallyDeletedSessionIds.includes(kept.convId)) return [kept];
      const message = messages?.findLast(({ id }) => id === kept.message.id);
      if (message && (isUnsent(message) || waitingMessages(state, kept.convId).includes(message)))
        return [withPlaceInQueue(withState(kept, message))];
      own.delete(kept.message.id);
      return [];
    }),
  );
}

type Messages = ChatState["messagesByConv"];
const wasTakenBack = (now: Messages, before: Messages): boolean =>
  Object.entries(now).some(([convId, messages]) => {
    const known = before[convId] ?? [];
    // Each streamed word makes a new list, but none that is shorter.
    if (messages.length >= known.length) return false;
    return known.some(({ id }) => own.has(id) && !messages.some((message) => message.id === id));
  });

/** Shows what windows have left behind that aren't there any more. */
async function restoreUnsent(): Promise<void> {
  const open = await openWindows();
  settle();
  const place = placeNow();
  const { messagesByConv } = useChatStore.getState();
  // This window may have worked with another device meanwhile.
  const isOurs = ({ convId, message }: Kept) => own.has(message.id) && !messagesByConv[convId];
  const left = [...readKept(), ...owed].filter(
    (kept) => isAt(kept, place) && (isOurs(kept) || !open?.has(kept.window)),
  );
  if (left.length === 0) return;
  for (const { message } of left) own.add(message.id);
  const ids = new Set(left.map(({ message }) => message.id));
  changeKept((all) => all.map((kept) => (ids.has(kept.message.id) ? { ...kept, window: WINDOW } : kept)));
  // The device may still be at that turn. It says so when it is asked, which every new socket does; one may be open.
  const turns = new Map(left.flatMap(({ convId, behind }) => (behind ? [[convId, behind] as const] : [])));
  for (const [convId, behind] of turns) {
    if (!hasBlockerRoom(convId)) continue;
    blockForTurn(convId, behind);
    chatFlows.followWinner(agentIdForConversation(convId) ?? "", convId, behind);
  }
  const inOrder = left.toSorted((one, other) => (one.waitsAt ?? -1) - (other.waitsAt ?? -1));
  useChatStore.setState((state) => inOrder.reduce(withRestored, state));
  const { messageQueue } = useChatStore.getState();
  for (const { convId } of left) if (messageQueue[convId]) queuesLeftBehind.add(convId);
  for (const { convId, message } of left) {
    // It has been found gone while its texts were being looked for.
    if (isChatSessionUnavailable(convId)) {
      takeUnsentAlong(convId);
      continue;
    }
    // A conversation that begins with such a message is in no list of the device.
    const agentId = agentIdForConversation(convId);
    if (!isListed(agentId ?? "", convId))
      chatFlows.markConversationActivity(agentId, convId, message.content, { markUnread: false });
  }
  sendQueuesSoon(left.map((kept) => kept.convId));
  // Their chats and agents may have been deleted before they came back, and the lists been read.
  noticeGoneAgents("all");
  const agents = left.map(({ convId }) => agentIdForConversation(convId)).filter((agentId) => agentId !== null);
  void chatFlows.fetchSessionsForAgents(agents);
}

function withRestored(state: ChatState, { convId, message: kept, waitsAt, at }: Kept): ChatState {
  const message = withChanges(kept, { attachments: kept.attachments?.map(fromKept) });
  const messages = state.messagesByConv[convId] ?? [];
  if (messages.some(isUserMessage(message.clientMsgId ?? message.id))) return state;
  const { steerTurnId, userStatus, outboundIntent } = message;
  const wasOnItsWay = waitsAt === undefined && userStatus === "sending" && !outboundIntent;
  const waits =
    (waitsAt !== undefined || wasOnItsWay) && at > Date.now() - LEAVES_BY_ITSELF_MS && hasQueueRoom(state, convId);
  // The device may have what was on its way, and its history then says so.
  const waiting = wasOnItsWay ? "sending" : steerTurnId === undefined ? "queued" : "sent";
  // Only an answer can still go into the turn that it was for.
  const next = outboundIntent?.kind === "answer" ? message : asNextTurn(message);
  const restored: Message = waits
    ? withChanges(next, { steerTurnId, userStatus: waiting })
    : withChanges(next, { turnId: undefined, userStatus: "failed" });
  return {
    ...state,
    messagesByConv: { ...state.messagesByConv, [convId]: [...messages, restored] },
    ...(waits && withQueue(state, convId, (ids) => [...ids, message.id])),
  };
}

/** Runs `onGone` when a window with unsent messages has closed. */
function watchOthers(scope: Scope, onGone: () => void): void {
  if (!tellsWhatIsOpen()) return;
  const watched = new Set([WINDOW]);
  const watch = () => {
    for (const { window: other } of readKept()) {
      if (watched.has(other)) continue;
      watched.add(other);
      // What was thought lost with it may come to light later.
      whenClosed(other, async () => void watched.delete(other)).then(
        () => scope.ended || onGone(),
        // This page is about to close itself.
        () => {},
      );
    }
  };
  listen(scope, window, "storage", ({ key }) => key === KEY && watch());
  watch();
}

/** Keeps an eye on unsent messages from now on. The result ends that. */
export function startKeepingUnsent(): () => void {
  const scope = new Scope();
  let timer: ReturnType<typeof setTimeout> | undefined;
  scope.add(() => clearTimeout(timer));
  scope.add(
    useChatStore.subscribe(({ messagesByConv, messageQueue }, before) => {
      if (own.size === 0) return;
      if (messagesByConv === before.messagesByConv && messageQueue === before.messageQueue) return;
      // Else it would leave with the next page, if this one ends within the moment.
      if (wasTakenBack(messagesByConv, before.messagesByConv)) settle();
      if (timer) return;
      timer = setTimeout(() => {
        timer = undefined;
        settle();
      }, SETTLE_MS);
    }),
  );
  // The next page must not take for unsent what has just arrived.
  if (typeof window !== "undefined") listen(scope, window, "pagehide", () => own.size > 0 && settle());
  const restore = () => void restoreUnsent().catch((error: unknown) => console.warn("[chat]", error));
  scope.add(
    useConnectionStore.subscribe(({ phase }, before) => {
      if (phase !== before.phase && phase === "connected") restore();
    }),
  );
  standOpen(scope);
  watchOthers(scope, restore);
  restore();
  return () => scope.end();
}

/** What an account has sent that isn't on its device for certain, whichever device that is. */
export const unsentMessages = (owner: string | null): readonly Pick<Kept, "deviceSn" | "message">[] =>
  [...readKept(), ...owed].filter((kept) => kept.owner === owner);

/** The account leaves this computer, or the device the account, and the texts go with them. */
export function clearUnsent(owner: string | null, deviceSn?: string): void {
  if (deviceSn === undefined) own.clear();
  const isLeaving = (kept: Kept) => kept.owner === owner && (deviceSn === undefined || kept.deviceSn === deviceSn);
  changeKept((all) => all.filter((kept) => !isLeaving(kept)));
}
