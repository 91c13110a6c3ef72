import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { Device } from "../device.ts";
import { workOnComputer } from "../pc-node/play.ts";
import { endTask } from "../scenario/batches.ts";
import { playTurn } from "../scenario/play.ts";
import type { Step } from "../scenario/steps.ts";
import { type Beat, openTurn, type Play, type Turn, type UserMessage } from "../scenario/turn.ts";
import { failTurn, interruptTurn } from "../scenario/turn-end.ts";
import { dropConnections, tellAccount, tellFollowers, tellOfSession } from "./connections.ts";
import { changeGoal } from "./goals.ts";
import { type ChatSession, textOfLast } from "./state.ts";

/** A turn that runs now, with every frame that it has sent, for those who join late. */
export type LiveTurn = { turn: Turn; play: Play; sent: string[]; giveUp?: () => void };

export function startTurn(
  device: Device,
  session: ChatSession,
  steps: Step[],
  turnId: string,
  user?: UserMessage,
): LiveTurn {
  const { chat, world } = device;
  const ids = { sessionId: session.view.id, agentId: session.view.agent_id, turnId, ...(user && { user }) };
  const { counters, traits } = chat;
  const { batches } = session;
  const turn = openTurn(ids, world.now, { plainText: traits.plainText ?? false, counters, batches });
  const live: LiveTurn = { turn, play: playTurn(turn, steps), sent: [] };
  session.turns.push(turn.rows);
  session.live = live;
  touch(device, session);
  return live;
}

/** Plays on until the script waits for time, for a release or for an answer. */
export function advance(device: Device, session: ChatSession, live: LiveTurn, answer?: string): void {
  if (live.turn.over) return;
  playOn(device, session, live, answer);
  nameAfter(device, session, live.turn.user?.text);
}

function playOn(device: Device, session: ChatSession, live: LiveTurn, answer?: string): void {
  let given = answer;
  try {
    for (let next = live.play.next(given); !next.done; next = live.play.next(given)) {
      given = undefined;
      const beat = next.value;
      if ("answer" in beat) return;
      if ("frame" in beat) tell(device, session, live, beat);
      else if ("drop" in beat) dropConnections(device, beat.drop);
      else if ("computer" in beat) {
        void workOnComputer(device, session.view.id, beat.computer).then((told) =>
          advance(device, session, live, told),
        );
        return;
      } else if ("until" in beat) {
        const goOn = () => advance(device, session, live);
        void beat.until.then(goOn, (error: unknown) => {
          console.error("[home] an answer couldn't be found:", error);
          goOn();
        });
        return;
      } else if ("hold" in beat) {
        void device.world.holds.hold(beat.hold).then(() => advance(device, session, live));
        return;
      } else if (device.pace > 0 && beat.pause > 0) {
        live.giveUp = device.world.at(device.world.now() + beat.pause, () => advance(device, session, live));
        return;
      }
    }
  } catch (error) {
    const failure = {
      code: "turn_admission_failed",
      message: `unplayable script: ${String(error)}`,
      recoverable: false,
    };
    for (const beat of failTurn(live.turn, failure)) tell(device, session, live, beat);
  }
  finish(device, session, live);
}

export function cancelTurn(device: Device, session: ChatSession): void {
  const { live } = session;
  if (!live) return;
  for (const beat of interruptTurn(live.turn)) tell(device, session, live, beat);
  finish(device, session, live);
}

/** The device stops. What was said until then stays, nothing plays on, and nobody is waited for any more. */
export function stopTurns(device: Device): void {
  for (const session of device.chat.sessions.values()) {
    const { live } = session;
    if (!live) continue;
    live.turn.storeText();
    live.turn.host.content = live.turn.text;
    live.turn.over = true;
    live.giveUp?.();
    if (device.chat.traits.listsLostTurns) continue;
    session.live = null;
    breakOff(device, session);
  }
}

/** Ends whatever still runs by the rows of a conversation. Who knows them already hears of it as of any change. */
export function breakOff({ chat, world }: Pick<Device, "chat" | "world">, session: ChatSession): void {
  const at = world.now();
  for (const row of session.turns.flat()) {
    if (row.status !== "streaming" && row.status !== "running") continue;
    const isWhole = row.role === "assistant" && !row.kind;
    Object.assign(row, {
      status: row.kind === "tool" ? "error" : "aborted",
      updated_seq: ++chat.counters.write,
      [isWhole ? "turn_completed_at" : "finished_at"]: at,
    });
  }
  for (const batch of session.batches)
    for (const task of batch.tasks) endTask(batch, task, "interrupted", batch.updated_at);
  if (session.goal?.state === "running") session.goal.state = "paused";
}

export function tell(device: Device, session: ChatSession, live: LiveTurn, beat: Beat): void {
  if (!("frame" in beat)) return;
  if (beat.socket === "events") tellAccount(device, session, beat.frame);
  else {
    const text = JSON.stringify(beat.frame satisfies ChatEvent);
    live.sent.push(text);
    tellFollowers(device, live.turn.turnId, text);
  }
}

/** What the cloud tells the owner of an agent's work. */
export const agentNotice = (
  { sn }: Device,
  { agentId, sessionId, sourceId }: Record<"agentId" | "sessionId" | "sourceId", string>,
) => ({
  kind: "agent.task.done",
  category: "agent",
  target: { type: "agent.session", agent_id: agentId, session_id: sessionId, device_sn: sn },
  payload: { turn_id: sourceId },
});

function finish(device: Device, session: ChatSession, live: LiveTurn): void {
  live.giveUp?.();
  const { traits, counters } = device.chat;
  const { rows, host, turnId, sessionId, agentId } = live.turn;
  if (host.status !== "aborted") {
    device.cloud.notifyOwner?.(device.sn, {
      ...agentNotice(device, { agentId, sessionId, sourceId: turnId }),
      template_key: "notification.agent.taskDone",
      template_params: { title: session.view.title, failed: host.status === "done" ? 0 : 1 },
      severity: host.status === "done" ? "result" : "critical",
    });
  }
  // What the history has kept back until now is new to everybody.
  if (traits.storesWhileRunning === false)
    for (const row of [...rows.filter((one) => one !== host && one.role !== "user"), host])
      row.updated_seq = ++counters.write;
  session.live = null;
  if (session.goal?.turn_id === live.turn.turnId && session.goal.state === "running")
    changeGoal(device, session, live.turn.host.status === "done" ? "completed" : "paused");
  session.view.is_read = false;
  touch(device, session);
}

/** A conversation has its title as soon as its first turn is known, so that several at work can be told apart. */
function nameAfter(device: Device, session: ChatSession, question: string | undefined): void {
  const { view } = session;
  if (view.title || !question) return;
  view.title = titleOf(question);
  view.title_source = "conversation.title";
  tellOfSession(device, session, "conversation.title", { title: view.title, source: "generated" });
}

function touch(device: Device, session: ChatSession): void {
  session.view.last_message = textOfLast(session);
  session.view.updated_at = device.world.now();
  device.onChange();
}

/** The question, as far as a title goes; who shows it has more or less room. Chinese has no blanks to cut at. */
function titleOf(question: string): string {
  const line =
    question
      .trim()
      .split("\n")[0]
      ?.replace(/^#+\s+/, "") ?? "";
  const [words = ""] = /^.{20,100}(?=\s|$)/u.exec(line) ?? /^.{0,100}/u.exec(line) ?? [];
  return words.length < line.length ? `${words}…` : words;
}
