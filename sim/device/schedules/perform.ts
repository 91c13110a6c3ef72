import type { HistoryRow } from "#shared/chat-history.ts";
import type { Device } from "../device.ts";
import { scriptFor } from "../chat/state.ts";
import { playTurn } from "../scenario/play.ts";
import type { Step } from "../scenario/steps.ts";
import { saidBefore } from "./seeds.ts";
import { openTurn } from "../scenario/turn.ts";

export type Work = {
  text: string;
  /** What the agent has made, as its message would carry it. */
  files: NonNullable<HistoryRow["chat_attachments"]>;
  /** Why it came to no end. */
  error?: string;
};

/** What is prepared for a task, or what its agent finds in the home. */
const stepsOf = (device: Device, agentId: string, prompt: string): Step[] =>
  scriptFor(device.chat, prompt) ??
  (device.chat.looksUp
    ? [{ look: async () => saidBefore(device, prompt) ?? (await device.answers.workOn(agentId, prompt)) }]
    : [{ say: "Done. Nothing needs your attention." }]);

/** The agent does what the task says, in a turn that no chat shows. It takes the time that its script takes. */
export async function perform(device: Device, agentId: string, prompt: string): Promise<Work> {
  const ids = { sessionId: `cron_${agentId}`, agentId, turnId: "cron" };
  const turn = openTurn(ids, device.world.now, { unwatched: true });
  const play = playTurn(turn, stepsOf(device, agentId, prompt));
  let answer: string | undefined;
  for (let next = play.next(); !next.done; next = play.next(answer)) {
    const beat = next.value;
    answer = undefined;
    if ("until" in beat) await beat.until;
    else if ("hold" in beat) await device.world.holds.hold(beat.hold);
    else if ("pause" in beat && device.pace > 0 && beat.pause > 0) await pause(device, beat.pause);
    // Nobody is there to be asked.
    else if ("answer" in beat) answer = "";
  }
  const { host } = turn;
  const files = host.chat_attachments ?? [];
  if (host.status === "done") return { text: host.content ?? "", files };
  const reason = [host.error?.code, host.error?.message].filter(Boolean).join(": ");
  return { text: host.content ?? "", files, error: reason || "interrupted" };
}

const pause = ({ world }: Device, milliseconds: number) =>
  new Promise<void>((resolve) => void world.at(world.now() + milliseconds, resolve));
