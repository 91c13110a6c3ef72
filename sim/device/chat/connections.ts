import type { WebSocket } from "ws";
import { type ChatEvent, CONTRACT_MISMATCH_CLOSE_CODE } from "#shared/chat-protocol.ts";
import { watchersOf } from "../browser/sessions.ts";
import type { Device, Way } from "../device.ts";
import type { Drop } from "../scenario/steps.ts";
import type { Grant } from "../tokens.ts";
import type { ChatSession } from "./state.ts";

/** One open socket of a client. */
export type Connection = {
  kind: "chat" | "events";
  way: Way;
  socket: WebSocket;
  grant: Grant;
  agentId: string;
  sessionId: string | undefined;
  /** What the address asked for: receipts for sends, answers to resumes. */
  acks: boolean;
  resumes: boolean;
  /** The turns whose frames it gets. */
  follows: Set<string>;
  /** Looks open, but nothing passes any more. */
  silent: boolean;
};

const HEARTBEAT_MS = 30_000;
const SNAPSHOT_MS = 20_000;

export function sendText(connection: Connection, text: string): void {
  if (!connection.silent && connection.socket.readyState === connection.socket.OPEN) connection.socket.send(text);
}

export const send = (connection: Connection, frame: ChatEvent): void => sendText(connection, JSON.stringify(frame));

/** The first words on a socket. False when the client speaks another contract version and had to go. */
export function greet(device: Device, connection: Connection, clientVersion: string | null): boolean {
  const { contractVersion: contract_version, chat, world } = device;
  const features = chat.traits.features ?? ["multiple_quotes", "steer", "steer_lifecycle"];
  const same = clientVersion === null || clientVersion === String(contract_version);
  if (connection.kind === "chat" || !same)
    send(connection, { type: "capabilities", ts: world.now(), data: { contract_version, features } });
  if (!same) {
    send(connection, { type: "error", ts: world.now(), data: { code: "contract_version_mismatch", contract_version } });
    connection.socket.close(CONTRACT_MISMATCH_CLOSE_CODE);
    return false;
  }
  if (connection.kind === "events" && !device.chat.traits.noSnapshots) send(connection, turnSnapshot(device));
  return true;
}

export function tellFollowers({ chat }: Device, turnId: string, text: string): void {
  for (const connection of chat.connections) if (connection.follows.has(turnId)) sendText(connection, text);
}

/** Tells every account socket, or those that `to` picks. */
export function tellAccount(
  { chat }: Device,
  session: ChatSession | null,
  frame: ChatEvent,
  to: (connection: Connection) => boolean = () => true,
): void {
  const stamp = chat.traits.strictHistory && session && { history_generation: session.generation };
  const text = JSON.stringify({ ...frame, ...stamp });
  for (const connection of chat.connections)
    if (connection.kind === "events" && to(connection)) sendText(connection, text);
}

export function tellOfSession(
  device: Device,
  session: ChatSession,
  type: `conversation.${"title" | "deleted"}`,
  more: Record<string, unknown> = {},
): void {
  const { id: session_id, agent_id } = session.view;
  tellAccount(device, session, { type, ts: device.world.now(), data: { session_id, agent_id, ...more } });
}

export function tellOfAgent(device: Device, type: `agent.${"created" | "updated" | "deleted"}`, agentId: string): void {
  tellAccount(device, null, { type, ts: device.world.now(), data: { agent_id: agentId } });
}

function turnSnapshot({ chat, world }: Device): ChatEvent {
  const active = [...chat.sessions.values()].flatMap(({ live, generation }) => {
    if (!live) return [];
    const { sessionId, agentId, turnId, phase, toolName, startedAt } = live.turn;
    const running = { session_id: sessionId, turn_id: turnId, agent_id: agentId, phase, started_at: startedAt };
    return {
      ...running,
      ...(phase === "tool" && { tool_name: toolName }),
      last_activity_at: world.now(),
      ...(chat.traits.strictHistory && { history_generation: generation }),
    };
  });
  return { type: "turn.snapshot", ts: world.now(), data: { active } };
}

/** A healthy device is never silent for long. */
export function keepAlive(device: Device): void {
  const heartbeat = () => {
    for (const connection of device.chat.connections)
      if (connection.kind === "chat") send(connection, { type: "heartbeat", ts: device.world.now(), data: {} });
  };
  const snapshot = () => {
    if (!device.chat.traits.noSnapshots) tellAccount(device, null, turnSnapshot(device));
  };
  device.scope.add(device.world.every(HEARTBEAT_MS, heartbeat));
  device.scope.add(device.world.every(SNAPSHOT_MS, snapshot));
}

export function dropConnections(device: Device, { how, socket = "chat", code = 1012, refuse = 0 }: Drop): void {
  const { chat } = device;
  if (socket === "all" && how === "cut") for (const watcher of watchersOf(device).keys()) watcher.terminate();
  for (const kind of ["chat", "events"] as const) {
    if (socket !== "all" && socket !== kind) continue;
    chat.refusals[kind] += refuse;
    for (const connection of chat.connections) {
      if (connection.kind !== kind) continue;
      if (how === "cut") connection.socket.terminate();
      else if (how === "close") connection.socket.close(code);
      else connection.silent = true;
    }
  }
}
