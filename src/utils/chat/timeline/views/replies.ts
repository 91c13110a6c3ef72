import { isTurnAnswerMessage } from "../../turn-intent.ts";
import type { AppActivity, Message, SteerActivity } from "../records.ts";
import { rowsOf } from "../host-rows.ts";
import { steerActivityOwnsUser, turnOfUser } from "../steers.ts";
import { questionOf } from "./rows.ts";

export type TurnReplies = {
  /** By agent message, what the user said inside it. */
  byHostId: ReadonlyMap<string, readonly Message[]>;
  replyIds: ReadonlySet<string>;
  embeddedUserIds: ReadonlySet<string>;
};

/** Which of the user's messages stand inside a turn: answers to its questions, and what changed its course. */
export function turnRepliesView(messages: readonly Message[]): TurnReplies {
  const hosts = hostsOfReplies(messages);
  const byHostId = new Map<string, Message[]>();
  const replyIds = new Set<string>();
  const embeddedUserIds = new Set<string>();
  const embed = (host: Message, message: Message) => {
    byHostId.set(host.id, [...(byHostId.get(host.id) ?? []), message]);
    embeddedUserIds.add(message.id);
  };

  for (const message of messages) {
    if (message.visible === false) continue;
    if (!isTurnAnswerMessage(message)) {
      const steered = message.role === "user" && hosts.get(turnOfUser(message))?.find((host) => tookUp(host, message));
      if (steered) embed(steered, message);
      continue;
    }
    const answered = message.outboundIntent?.kind === "answer" ? message.outboundIntent.turnId : undefined;
    if (message.turnId && answered && message.turnId !== answered) continue;
    const candidates = hosts.get(message.turnId ?? answered);
    const question = questionOf(message);
    const asked = candidates?.find((host) => rowsOf(host).some(({ itemId }) => itemId && itemId === question));
    const host = asked ?? candidates?.at(-1);
    if (!host) continue;
    embed(host, message);
    replyIds.add(message.id);
  }
  for (const host of [...hosts.values()].flat()) {
    const told = rowsOf(host).flatMap((row) => (isOnlyRow(row, messages) ? [messageOf(row)] : []));
    if (told.length > 0) byHostId.set(host.id, [...(byHostId.get(host.id) ?? []), ...told]);
  }
  return { byHostId, replyIds, embeddedUserIds };
}

/** A device may keep what changed a turn's course only as a step of that turn, and no message of the user. */
const isOnlyRow = (row: AppActivity, messages: readonly Message[]): row is SteerActivity =>
  row.kind === "steer" &&
  row.phase === "applied" &&
  row.status !== "superseded" &&
  !messages.some((message) => message.role === "user" && steerActivityOwnsUser(row, message));

const toldByRows = new WeakMap<SteerActivity, Message>();
/** The same message for the same row, so that nothing is drawn again for nothing. */
function messageOf(row: SteerActivity): Message {
  const { id, text: content, turnId, clientMsgId, steerId } = row;
  const message = toldByRows.get(row) ?? {
    id,
    role: "user",
    content,
    createdAt: "",
    userStatus: "read",
    ...(turnId !== undefined && { turnId }),
    ...(clientMsgId !== undefined && { clientMsgId }),
    ...(steerId !== undefined && { steerId }),
  };
  toldByRows.set(row, message);
  return message;
}

/** By turn. Most conversations have no such messages, however long they are. */
function hostsOfReplies(messages: readonly Message[]): ReadonlyMap<string | undefined, Message[]> {
  const isReplied = messages.some(
    (message) => isTurnAnswerMessage(message) || message.activities?.some(({ kind }) => kind === "steer"),
  );
  const hosts = isReplied ? messages.filter(({ role, turnId }) => role === "agent" && turnId !== undefined) : [];
  return Map.groupBy(hosts, ({ turnId }) => turnId);
}

const tookUp = (host: Message, message: Message) =>
  rowsOf(host).some((row) => row.kind === "steer" && row.phase !== "admitted" && steerActivityOwnsUser(row, message));
