import { isTurnAnswerMessage } from "../../turn-intent.ts";
import type { Message } from "../records.ts";
import { rowsOf } from "../host-rows.ts";
import { steerActivityOwnsUser } from "../steers.ts";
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
      const steered = message.role === "user" && hosts.get(message.turnId)?.find((host) => tookUp(host, message));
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
  return { byHostId, replyIds, embeddedUserIds };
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
