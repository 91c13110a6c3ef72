import { randomUUID } from "node:crypto";
import type { Device } from "../device.ts";
import { changeRow } from "../scenario/turn.ts";
import { sendText, tellAccount } from "./connections.ts";
import type { LiveTurn } from "./live-turn.ts";
import type { ChatSession } from "./state.ts";

/** What a session works towards over one or more turns. */
export type Goal = {
  goal_id: string;
  state: "running" | "paused" | "completed";
  session_id: string;
  agent_id: string;
  round: number;
  goal_text: string;
  turn_id: string;
  updated_at: number;
};

export function startGoal(device: Device, session: ChatSession, { turn }: LiveTurn, text: string): void {
  const { id: session_id, agent_id } = session.view;
  const goal_id = `goal-${randomUUID()}`;
  const scope = { goal_id, session_id, agent_id, round: 1, goal_text: text, turn_id: turn.turnId };
  session.goal = { ...scope, state: "running", updated_at: device.world.now() };
  changeRow(turn, turn.host, { goal_id, goal_round: 1 });
  tellGoal(device, session.goal);
}

export function changeGoal(device: Device, session: ChatSession, state: Goal["state"]): Goal | null {
  if (!session.goal) return null;
  session.goal = { ...session.goal, state, updated_at: device.world.now() };
  tellGoal(device, session.goal);
  return session.goal;
}

/** The goal goes to the account's sockets and to the session's own. */
function tellGoal(device: Device, goal: Goal): void {
  const frame = { type: "goal.status", turn_id: goal.turn_id, ts: device.world.now(), data: goal } as const;
  tellAccount(device, null, frame);
  for (const connection of device.chat.connections)
    if (connection.kind === "chat" && connection.sessionId === goal.session_id)
      sendText(connection, JSON.stringify(frame));
}
