import { strFromU8, unzipSync } from "fflate";
import { createSession, textOfLast } from "../chat/state.ts";
import type { Device } from "../device.ts";
import { rowsOf } from "../scenario/scripted.ts";
import { type Said, sessionLog } from "./session-log.ts";

const MOST_SESSIONS = 500;
const LONGEST_TITLE = 80;

/** Questions with all that was answered to each; what came before the first one has none. */
function turnsOf(said: readonly Said[]): { user?: string; answer: string; at: number }[] {
  const turns: { user?: string; answer: string; at: number }[] = [];
  for (const { who, text, at } of said) {
    const last = turns.at(-1);
    if (who === "user") turns.push({ user: text, answer: "", at });
    else if (last) last.answer += `${last.answer && "\n\n"}${text}`;
    else turns.push({ answer: text, at });
  }
  return turns;
}

/** An agent that has moved here goes on with the conversations of its old place. Answers how many there are. */
export function takeSessions(device: Device, agentId: string, bundle: Uint8Array): number {
  const { chat, world } = device;
  // What isn't an archive has none.
  const isArchive = strFromU8(bundle.subarray(0, 2), true) === "PK";
  const files = isArchive ? Object.entries(unzipSync(bundle, { filter: ({ name }) => name.endsWith(".jsonl") })) : [];
  let taken = 0;
  for (const [name, bytes] of files.slice(0, MOST_SESSIONS)) {
    const turns = turnsOf(sessionLog(strFromU8(bytes)));
    if (!turns.length) continue;
    const first = turns.find(({ user }) => user)?.user ?? name.slice(name.lastIndexOf("/") + 1);
    const title = first.split("\n")[0]!.slice(0, LONGEST_TITLE);
    const session = createSession(chat, agentId, turns[0]!.at || world.now(), { title });
    session.turns = turns.map(({ user, answer, at }) => {
      const ids = { sessionId: session.view.id, agentId, turnId: `turn-${chat.counters.row + 1}` };
      const asked = user === undefined ? {} : { user: { text: user } };
      const { counters } = chat;
      return rowsOf(answer ? [{ say: answer }] : [], {
        ...ids,
        ...asked,
        at: at || world.now(),
        counters,
        unwatched: true,
      });
    });
    session.view.last_message = textOfLast(session);
    session.view.updated_at = turns.at(-1)!.at || world.now();
    taken++;
  }
  return taken;
}
