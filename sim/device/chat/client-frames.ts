import type { HistoryRow } from "#shared/chat-history.ts";
import { boundedId, type ChatFrameType, type ClientFrameType, MAX_CLIENT_MSG_ID_CHARS } from "#shared/chat-protocol.ts";
import {
  anything,
  filledText,
  from,
  isRecord,
  list,
  mapped,
  optional,
  type Reader,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import { appSteps } from "../apps/maker.ts";
import type { Device } from "../device.ts";
import { guideGreeting } from "../guide.ts";
import { withAccounts } from "../scenario/connectors.ts";
import { storeUserMessage } from "../scenario/turn.ts";
import { admitSteer } from "../scenario/turn-end.ts";
import { type Connection, send, sendText } from "./connections.ts";
import { startGoal } from "./goals.ts";
import { advance, cancelTurn, startTurn, tell } from "./live-turn.ts";
import { appendMessage, announce, type ChatSession, createSession, stepsFor } from "./state.ts";

/** The files that go along with a message. */
const pathsOf = list(mapped(record({ path: filledText() }), ({ path }) => path));

/** A message that is about an app has the device make or change it. After its first talk the agent speaks first. */
function stepsOf(
  device: Device,
  session: ChatSession,
  message: { text: string; context?: unknown; attachments?: unknown },
) {
  const { text: asked, context, attachments } = message;
  const greeting = guideGreeting(device, context);
  return greeting
    ? [{ say: greeting }]
    : (appSteps(device, session, asked, context) ?? stepsFor(device, session, asked, pathsOf(attachments)));
}

type Asked<Data> = { device: Device; connection: Connection; session: ChatSession; data: Data };
type Handler = (asked: Asked<unknown>) => boolean;

/** One kind of client frame: what it must hold and what the device does. False when it can't be read. */
const frame =
  <Data>(reader: Reader<Data>, run: (asked: Asked<Data>) => void): Handler =>
  (asked) => {
    const data = reader(asked.data);
    if (data !== undefined) run({ ...asked, data });
    return data !== undefined;
  };

/** What became of an answer, for a client that sends it again. */
const outcomes = new WeakMap<HistoryRow, string>();

const id: Reader<string> = (value) => boundedId(value);
const messageId: Reader<string> = (value) => boundedId(value, MAX_CLIENT_MSG_ID_CHARS);
const turnId = from("turn_id", id);
const reply = { turnId, text: text(), clientMsgId: from("client_msg_id", messageId) };

const handlers: Record<ClientFrameType, Handler> = {
  "chat.send": frame(
    record({
      turnId,
      text: from("content", text(4_000_000)),
      clientMsgId: optional(messageId, "client_msg_id"),
      attachments: optional(anything),
      media: optional(anything),
      context: optional(anything),
      quotes: optional(anything),
      goal: optional(record({ text: text() })),
    }),
    ({ device, connection, session, data: { turnId: asked, goal, ...message } }) => {
      const { clientMsgId } = message;
      const sent = clientMsgId === undefined ? undefined : findSent(session, clientMsgId);
      if (sent) {
        const running = session.live?.turn.turnId === sent.turn_id;
        if (running) connection.follows.add(sent.turn_id);
        acknowledge(device, connection, session, asked, sent, {
          status: running ? "duplicate_in_flight" : "completed",
          duplicate: true,
          orig_turn_id: sent.turn_id,
        });
        return;
      }
      if (session.live) {
        const active_turn_id = session.live.turn.turnId;
        refuse(device, connection, "turn_in_flight", { session_id: session.view.id, active_turn_id }, asked);
        return;
      }
      const live = startTurn(
        device,
        session,
        withAccounts(device, connection.grant.subject, session, stepsOf(device, session, message)),
        asked,
        message,
      );
      connection.follows.add(asked);
      const [stored] = live.turn.rows;
      if (stored) {
        acknowledge(device, connection, session, asked, stored, { status: "accepted", duplicate: false });
        announce(device, session, stored, connection.grant.appInstance);
      }
      if (goal) startGoal(device, session, live, goal.text);
      advance(device, session, live);
    },
  ),

  "chat.answer": frame(
    record({ ...reply, itemId: from("question_item_id", id) }),
    ({ device, connection, session, data }) => {
      const { live } = session;
      const waiting = live?.turn.turnId === data.turnId ? live.turn.waiting : null;
      const message = { text: data.text, clientMsgId: data.clientMsgId, replyToItemId: data.itemId };
      const known = findSent(session, data.clientMsgId);
      const matched = live && waiting?.itemId === data.itemId && !known;
      const stored =
        known ??
        (matched ? storeUserMessage(live.turn, message) : appendMessage(device, session, message, data.turnId));
      const outcome = matched ? `answered_${waiting.kind}` : (outcomes.get(stored) ?? "unmatched_approval");
      outcomes.set(stored, outcome);
      acknowledge(device, connection, session, data.turnId, stored, {
        outcome,
        duplicate: known !== undefined,
        host_turn_id: data.turnId,
        reply_to_item_id: data.itemId,
      });
      if (matched) advance(device, session, live, data.text);
    },
  ),

  "chat.steer": frame(record(reply), ({ device, connection, session, data }) => {
    const { live } = session;
    if (!live || live.turn.turnId !== data.turnId) {
      refuse(device, connection, "steer_unavailable", { session_id: session.view.id }, data.turnId);
      return;
    }
    const { beat, row } = admitSteer(live.turn, data.text, data.clientMsgId);
    acknowledge(device, connection, session, data.turnId, row, {
      outcome: "steer",
      duplicate: false,
      host_turn_id: data.turnId,
      client_msg_id: data.clientMsgId,
    });
    tell(device, session, live, beat);
  }),

  "chat.cancel": frame(record({ turnId }), ({ device, session, data }) => {
    if (session.live?.turn.turnId === data.turnId) cancelTurn(device, session);
  }),

  "chat.resume": frame(record({}), ({ device, connection, session }) => {
    const { chat, world } = device;
    const { id: session_id, agent_id } = session.view;
    const answer = (data: Record<string, unknown>) => {
      if (connection.resumes)
        send(connection, { type: "turn.resume.ack", ts: world.now(), data: { ...data, session_id, agent_id } });
    };
    if (chat.notReady > 0) {
      chat.notReady--;
      answer({ ready: false, retry_after_ms: 100 });
      return;
    }
    const { live } = session;
    if (!live) {
      answer({ ready: true, in_flight: false });
      return;
    }
    const { turn } = live;
    answer({
      ready: true,
      in_flight: true,
      turn_id: turn.turnId,
      started_at: turn.startedAt,
      latest_fanout_seq: turn.fanout,
      ...(turn.waiting && { awaiting_question_item_id: turn.waiting.itemId }),
      user_content: turn.user?.text ?? "",
      attachments: turn.user?.attachments ?? [],
      context: turn.user?.context ?? [],
    });
    for (const sent of live.sent) sendText(connection, sent);
    connection.follows.add(turn.turnId);
  }),
};

const envelope = record({ type: text(64), data: optional(anything) });

export function onClientFrame(device: Device, connection: Connection, json: string): void {
  const time = device.world.now();
  const asked = readJson(json, envelope);
  const known = connection.kind === "chat" && asked && Object.hasOwn(handlers, asked.type);
  const handler = known ? handlers[asked.type as ClientFrameType] : undefined;
  const session = handler && sessionOf(device, connection, asked?.data);
  const executed = session !== undefined && handler?.({ device, connection, session, data: asked?.data }) === true;
  device.world.journal.add({
    time,
    at: device.sn,
    route: connection.way,
    method: "FRAME",
    path: `/ws/${connection.kind}`,
    executed,
    ...(asked && { frame: { type: asked.type, data: withoutMedia(asked.data) } }),
    ...(asked && !handler && { unknown: true }),
    ...(!asked && { reason: "malformed" }),
  });
  if (executed) return;
  const given = isRecord(asked?.data) ? asked.data.turn_id : undefined;
  refuse(device, connection, handler && !session ? "turn_admission_failed" : "bad_request", {}, boundedId(given));
}

/** The socket's session; without one the agent's latest, or a new one. */
function sessionOf({ chat, world }: Device, connection: Connection, data: unknown): ChatSession | undefined {
  const named = isRecord(data) ? boundedId(data.session_id) : undefined;
  connection.sessionId ??= named;
  const asked = named ?? connection.sessionId;
  if (asked !== undefined) return chat.sessions.get(asked);
  const latest = [...chat.sessions.values()]
    .filter(({ view }) => view.agent_id === connection.agentId)
    .toSorted((a, b) => b.view.updated_at - a.view.updated_at)[0];
  const session = latest ?? createSession(chat, connection.agentId, world.now());
  connection.sessionId = session.view.id;
  return session;
}

/** The stored message of this client id. A steer that was dropped may come again as a message. */
function findSent(session: ChatSession, clientMsgId: string): HistoryRow | undefined {
  for (const rows of session.turns.toReversed()) {
    const row = rows.find(
      ({ client_msg_id, steer, status }) =>
        client_msg_id === clientMsgId || (steer?.client_msg_id === clientMsgId && status !== "superseded"),
    );
    if (row) return row;
  }
  return undefined;
}

function acknowledge(
  device: Device,
  connection: Connection,
  session: ChatSession,
  turn_id: string,
  row: HistoryRow,
  more: Record<string, unknown>,
): void {
  if (!connection.acks) return;
  const data = {
    accepted: true,
    turn_id,
    session_id: session.view.id,
    ...(row.client_msg_id !== undefined && { client_msg_id: row.client_msg_id }),
    message_id: row.id,
    seq: row.created_seq,
    ...more,
  };
  send(connection, { type: "chat.send.ack" satisfies ChatFrameType, turn_id, ts: device.world.now(), data });
}

function refuse(
  device: Device,
  connection: Connection,
  code: string,
  more: Record<string, unknown>,
  turnId?: string,
): void {
  const data = { code, message: "", recoverable: false, ...more };
  send(connection, { type: "error", ...(turnId && { turn_id: turnId }), ts: device.world.now(), data });
}

/** Pictures are long; the journal only tells how many there were. */
function withoutMedia(data: unknown): unknown {
  return isRecord(data) && Array.isArray(data.media) ? { ...data, media: data.media.length } : data;
}
