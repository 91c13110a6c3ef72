import { withChanges } from "./changes.ts";
import { rowsOf } from "./host-rows.ts";
import { upsertLiveItem } from "./live-rows.ts";
import type { SteerFact } from "./batches.ts";
import type { Message, SteerActivity } from "./records.ts";

const clientIdOf = (message: Message) => message.clientMsgId ?? message.id;

/** The turn that a message belongs to, or that has taken it up. */
export const turnOfUser = ({ turnId, steerTurnId }: Message): string | undefined => turnId ?? steerTurnId;

/** Whether the row stands for that message of the user, which then isn't shown a second time. */
export function steerActivityOwnsUser(row: SteerActivity, message: Message): boolean {
  if (row.turnId !== undefined && row.turnId !== turnOfUser(message)) return false;
  if (row.phase === undefined) return row.userMessageId === message.id;
  if (row.clientMsgId !== undefined) return clientIdOf(message) === row.clientMsgId;
  if (row.steerId !== undefined) return message.steerId === row.steerId;
  return row.userMessageId === message.id;
}

export function applySteerFact(messages: Message[], fact: SteerFact, hostId?: string): Message[] {
  if (fact.phase === "dropped") return dropSteer(messages, fact);
  const host = messages.findLast(({ id }) => id === hostId);
  if (host?.role !== "agent" || host.turnId !== fact.turnId) return messages;
  return withSteerRow(messages, host, steerRow(fact, fact.phase));
}

function steerRow(fact: SteerFact, phase: "admitted" | "applied"): SteerActivity {
  const { turnId, steerId, text, clientMsgId, index, lastFanoutSeq } = fact;
  return {
    kind: "steer",
    id: `steer:${turnId}:${steerId}`,
    turnId,
    steerId,
    text,
    phase,
    ...(clientMsgId !== undefined && { clientMsgId }),
    ...(phase === "applied" && index !== undefined && { index }),
    ...(lastFanoutSeq !== undefined && { lastFanoutSeq }),
  };
}

function withSteerRow(messages: Message[], host: Message, row: SteerActivity): Message[] {
  const activities = [...rowsOf(host)];
  return upsertLiveItem(activities, row) ? messages.with(messages.indexOf(host), { ...host, activities }) : messages;
}

/** The device didn't take the input up: its row is void, and the user's message goes back into the queue. */
function dropSteer(messages: Message[], fact: SteerFact): Message[] {
  const hosts = messages.filter(({ role, turnId }) => role === "agent" && turnId === fact.turnId);
  const rows = hosts.map((host) =>
    rowsOf(host).find((row): row is SteerActivity => row.kind === "steer" && row.steerId === fact.steerId),
  );
  const isAnother = (row: SteerActivity | undefined) =>
    row?.phase === "applied" ||
    (row?.clientMsgId !== undefined && fact.clientMsgId !== undefined && row.clientMsgId !== fact.clientMsgId);
  if (rows.some(isAnother)) return messages;

  let next = messages;
  for (const [at, host] of hosts.entries()) {
    const reach = fact.lastFanoutSeq === undefined ? {} : { lastFanoutSeq: fact.lastFanoutSeq };
    next = withSteerRow(next, host, { ...(rows[at] ?? steerRow(fact, "admitted")), status: "superseded", ...reach });
  }
  const settled = next.map((message) => settleDropped(message, fact));
  return settled.every((message, at) => message === next[at])
    ? next
    : settled.filter((message) => message !== undefined);
}

/** The message as it stands after the drop; undefined when it was only the echo of the steer. */
function settleDropped(message: Message, fact: SteerFact): Message | undefined {
  if (message.role !== "user") return message;
  const matches =
    fact.clientMsgId === undefined ? message.steerId === fact.steerId : clientIdOf(message) === fact.clientMsgId;
  const belongsToAnother = message.steerId !== undefined && message.steerId !== fact.steerId;
  if (!matches || message.steerPhase === "applied" || belongsToAnother) return message;
  const intent = message.outboundIntent;
  if (!intent) return message.steerPhase === "admitted" && message.turnId === fact.turnId ? undefined : message;
  if (intent.kind !== "steer" || intent.turnId !== fact.turnId) return message;
  return withChanges(message, {
    userStatus: "queued",
    outboundIntent: undefined,
    turnId: undefined,
    steerId: undefined,
    steerPhase: undefined,
    steerPendingAt: undefined,
    steerTurnId: undefined,
    steerAckedAt: undefined,
  });
}
