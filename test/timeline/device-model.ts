import type { Random } from "../support/random.ts";
import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";

/*
 * A device that knows nothing but its frames: what is stored of a turn, and what it has said, follow from how many
 * of them have left. Every word occurs once, so that a lost, repeated or misplaced one shows.
 */

export type Traits = {
  /** Every how many words a growing text is stored; 0: a turn is stored when it has ended. */
  storedEvery: number;
  /** An older device, whose text and thinking have no items. */
  plain: boolean;
  /** Says of each word to which item it belongs, not only where an item begins and ends. */
  namesWords: boolean;
};

type Item = { id: string; index: number; kind: "text" | "reasoning" | "tool" };
type Told = { frame: ChatEvent; item?: Item };
/** What a turn has said of one item by some frame. */
type Said = { item: Item; text: string; done: boolean; seq: number; taken: boolean };
export type Turn = { id: string; at: number; question: string; told: Told[]; sent: number; said: Map<number, Said[]> };
export type Answer = { kind: "tail" | "delta"; value: Record<string, unknown>; covers: string[] };
type Row = Record<string, unknown>;

export function planTurn(at: number, random: Random, { plain, namesWords }: Traits): Turn {
  const id = `turn-${at}`;
  const turn: Turn = { id, at, question: `question ${at}`, told: [], sent: 0, said: new Map() };
  const tell = (type: ChatFrameType, data: Row = {}, item?: Item) => {
    const seq = turn.told.length + 1;
    const frame: ChatEvent = { type, turn_id: id, ts: 1e12 + at * 1e6 + seq, fanout_seq: seq, data };
    turn.told.push({ frame, ...(item && { item }) });
  };
  tell("turn.start");
  const last = 1 + random(4);
  const kinds: Item["kind"][] = [];
  for (let index = 0; index <= last; index++) {
    const kind = index === last ? "text" : ((["text", "text", "reasoning", "tool"] as const)[random(4)] ?? "text");
    // Without items two thoughts in a row are one.
    kinds.push(plain && kind === "reasoning" && kinds.at(-1) === kind ? "tool" : kind);
  }
  for (const [index, kind] of kinds.entries()) {
    const item: Item = { id: `i${index}`, index, kind };
    const place = { item_id: item.id, index };
    if (kind === "tool") {
      const call = { ...place, call_id: `${id}-c${index}`, name: "look" };
      tell("tool.start", call, item);
      tell("tool.end", { ...call, status: "success", output: "seen" }, item);
      continue;
    }
    const words = Array.from({ length: 1 + random(9) }, (_, n) => `${at}.${index}.${n} `);
    if (!plain) tell("item.started", { ...place, kind }, item);
    for (const text of words) tell(`${kind}.delta`, { text, ...(!plain && namesWords && place) }, item);
    const whole = random(3) > 0 ? { text: words.join("") } : {};
    if (!plain) tell("item.completed", { item_id: item.id, kind, ...whole }, item);
    // After a reset the answer starts over, so a turn never ends with one.
    if (index < last && random(6) === 0) tell("text.reset");
  }
  tell("turn.end", { reason: "stop", final_text: bodyOf(turn, turn.told.length, plain) });
  return turn;
}

/** How many turns the newest page holds. */
const PAGE = 2;

const startOf = (turn: Turn) => turn.told[0]?.frame.ts;
export const isOver = (turn: Turn) => turn.sent === turn.told.length;

/** All that the turn has said by its first frames, also what it took back. */
export function saidBy(turn: Turn, sent: number): Said[] {
  const known = turn.said.get(sent);
  if (known) return known;
  const said = new Map<Item, Said>();
  for (const { frame, item } of turn.told.slice(0, sent)) {
    const seq = frame.fanout_seq ?? 0;
    if (frame.type === "text.reset") {
      for (const one of said.values())
        if (one.item.kind === "text" && !one.taken) Object.assign(one, { taken: true, seq });
    }
    if (!item) continue;
    const one = said.get(item) ?? { item, text: "", done: false, seq, taken: false };
    said.set(item, one);
    one.seq = seq;
    if (frame.type.endsWith(".delta")) one.text += frame.data["text"] as string;
    one.done = frame.type === "item.completed" || frame.type === "tool.end";
  }
  const all = [...said.values()];
  turn.said.set(sent, all);
  return all;
}

/** The body of a reply: its last text, or all of them where they are one. */
export function bodyOf(turn: Turn, sent: number, plain: boolean): string {
  const texts = saidBy(turn, sent).filter(({ item, taken }) => item.kind === "text" && !taken);
  return (plain ? texts : texts.slice(-1)).map(({ text }) => text).join("");
}

export class DeviceModel {
  readonly turns: Turn[] = [];
  readonly traits: Traits;

  constructor(traits: Traits) {
    this.traits = traits;
  }

  get running(): Turn | undefined {
    const last = this.turns.at(-1);
    return last && !isOver(last) ? last : undefined;
  }

  /** The newest turns, or all rows that were written after a watermark. */
  answer(kind: Answer["kind"], since: number): Answer {
    const { running } = this;
    const turns = kind === "tail" ? this.turns.slice(-PAGE) : this.turns;
    const rows = turns.flatMap((turn) => this.#rowsOf(turn));
    const covers = turns.filter(isOver).map(({ id }) => id);
    const active_turn = running ? { turn_id: running.id, started_at: startOf(running), live_seq: running.sent } : null;
    if (kind === "tail") {
      const messages = rows.filter((row) => row["status"] !== "superseded");
      return { kind, covers, value: { messages, active_turn, has_more: turns.length < this.turns.length } };
    }
    const changed = rows.filter((row) => Number(row["updated_seq"]) > since);
    const messages = changed.filter((row) => !row["kind"]);
    return { kind, covers, value: { messages, activities: changed.filter((row) => row["kind"]), active_turn } };
  }

  /** The turn's rows as they are stored by now. */
  #rowsOf(turn: Turn): Row[] {
    const { id: turn_id, at, sent } = turn;
    const { storedEvery, plain } = this.traits;
    const over = isOver(turn);
    const written = (row: number, seq: number): Row => {
      return { id: at * 100 + row, turn_id, updated_seq: at * 1000 + seq, last_fanout_seq: seq };
    };
    const question = { ...written(0, 0), role: "user", content: turn.question, client_msg_id: `m-${at}` };
    if (storedEvery === 0 && !over) return [question];

    // A growing text lags behind, and its row says how far it reaches; the reply's own row only says when it was written.
    const stored = over ? sent : sent - (sent % storedEvery);
    const host = {
      ...written(1, over ? sent : plain ? stored : 1),
      role: "assistant",
      status: over ? "done" : "streaming",
      started_at: startOf(turn),
    };
    const content = over || plain ? bodyOf(turn, stored, plain) : "";
    const items = saidBy(turn, sent).flatMap((now): Row[] => {
      const { item, done, taken } = now;
      const kept = done || taken || over ? now : saidBy(turn, stored).find((one) => one.item === item);
      if (!kept) return [];
      const { seq, text } = kept;
      const place = { ...written(2 + item.index, seq), activity_id: at * 100 + 2 + item.index };
      const own = item.kind !== "tool" && plain ? {} : { item_id: item.id, item_index: item.index };
      const ended = done || over;
      const told =
        item.kind === "tool"
          ? { role: "tool", status: ended ? "success" : "running", call_id: `${turn_id}-c${item.index}` }
          : {
              role: "assistant",
              status: taken ? "superseded" : ended ? "done" : "streaming",
              [item.kind === "text" ? "content" : "reasoning"]: text,
            };
      return [{ ...place, ...own, kind: item.kind, ...told }];
    });
    return [question, { ...host, content }, ...items.filter((row) => !plain || row["kind"] !== "text")];
  }
}
