import { isShown } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { rankOfHost, rankOfRow } from "#src/utils/chat/timeline/status-rank.ts";
import { randomFrom } from "../support/random.ts";
import { ClientModel } from "./client-model.ts";
import { type Answer, bodyOf, DeviceModel, isOver, planTurn, saidBy, type Turn } from "./device-model.ts";

type Log = (step: string, messages: readonly Message[]) => void;

/**
 * Plays one conversation with cuts, resumes, reloads of the page, late history answers and held-back text, all at
 * random moments. Answers the first thing that went wrong, or undefined.
 */
export function playMix(seed: number, log?: Log): string | undefined {
  const random = randomFrom(seed);
  const device = new DeviceModel({
    storedEvery: [0, 1, 3, 4][random(4)] as number,
    plain: random(4) === 0,
    namesWords: seed % 3 > 0,
  });
  let page = new Page();
  const late: Answer[] = [];

  const ask = (kind: Answer["kind"]) => late.push(device.answer(kind, page.client.watermark));
  const resume = () => {
    const turn = device.running;
    page.follows = turn !== undefined;
    for (const { frame } of turn?.told.slice(0, turn.sent) ?? []) page.client.take(frame, true);
    // No turn is in flight: what ended meanwhile comes with the history.
    const { watermark } = page.client;
    if (!turn) page.load(device.answer(watermark >= 0 && random(2) ? "delta" : "tail", watermark));
  };
  const steps: { name: string; weight: number; can?: () => boolean; act: () => void }[] = [
    {
      name: "frame",
      weight: 24,
      can: () => device.running !== undefined,
      act: () => page.hear(device.running as Turn),
    },
    {
      name: "send",
      weight: 5,
      can: () => !device.running && device.turns.length < 4,
      act: () => {
        const turn = planTurn(device.turns.length, random, device.traits);
        device.turns.push(turn);
        page.client.send(turn);
        page.follows = true;
      },
    },
    { name: "flush", weight: 6, act: () => page.client.flush() },
    { name: "cut", weight: 2, can: () => page.follows, act: () => void (page.follows = false) },
    { name: "resume", weight: 3, can: () => !page.follows, act: resume },
    {
      name: "reload",
      weight: 1,
      can: () => device.turns.length > 0,
      act: () => {
        page = new Page();
        late.length = 0;
        ask("tail");
      },
    },
    { name: "ask for the newest page", weight: 2, act: () => ask("tail") },
    { name: "ask for changes", weight: 2, can: () => page.client.watermark >= 0, act: () => ask("delta") },
    {
      name: "late answer",
      weight: 4,
      can: () => late.length > 0,
      act: () => page.load(late.splice(random(late.length), 1)[0] as Answer),
    },
  ];

  for (let count = 0; count < 120; count++) {
    const possible = steps.filter(({ can }) => can?.() ?? true);
    let pick = random(possible.reduce((sum, { weight }) => sum + weight, 0));
    const step = possible.find(({ weight }) => (pick -= weight) < 0);
    step?.act();
    log?.(step?.name ?? "", page.client.messages);
    const wrong = page.whatIsWrong(device);
    if (wrong) return `step ${count}, ${step?.name}: ${wrong}`;
  }
  for (const answer of late) page.load(answer);
  resume();
  return page.whatIsWrong(device);
}

/** A page from its loading to its end, with what must be right on it. */
class Page {
  readonly client = new ClientModel();
  /** Its socket carries the running turn. */
  follows = false;
  /** Turns of which it has heard everything. */
  readonly #complete = new Set<string>();
  readonly #ranks = new Map<string, number>();

  hear(turn: Turn): void {
    const told = turn.told[turn.sent++];
    if (!this.follows || !told) return;
    this.client.take(told.frame, false);
    if (isOver(turn)) this.#complete.add(turn.id);
  }

  load(answer: Answer): void {
    this.client.load(answer);
    for (const turn of answer.covers) this.#complete.add(turn);
  }

  whatIsWrong(device: DeviceModel): string | undefined {
    const messages = this.client.afterFlush();
    const order = messages.map(({ turnId, role }) => `${turnId} ${role === "user" ? "asks" : "replies"}`);
    if (order.join() !== order.toSorted().join() || new Set(order).size < order.length) return order.join(", ");
    // What stands before a page can be loaded again.
    const edge = messages.find(({ olderMissing }) => olderMissing)?.turnId;
    for (const turn of device.turns.slice(edge ? device.turns.findIndex(({ id }) => id === edge) : 0)) {
      const host = messages.find(({ turnId, role }) => turnId === turn.id && role === "agent");
      if (this.client.watermark >= 0 && !order.includes(`${turn.id} asks`)) return `${turn.id} has lost its question`;
      const wrong = this.#wrongWords(turn, host, device) ?? (host && this.#backwards(host));
      if (wrong) return `${turn.id} ${wrong}`;
    }
    return undefined;
  }

  #wrongWords(turn: Turn, host: Message | undefined, { running, traits }: DeviceModel): string | undefined {
    const rows = (host?.activities ?? []).filter(isShown).map((row) => ("text" in row ? row.text : row.kind));
    const said = saidBy(turn, turn.sent).filter(({ item, taken }) => !taken && !(traits.plain && item.kind === "text"));
    const ended = this.#complete.has(turn.id);
    if (ended || (this.follows && turn === running)) {
      const expected = said.map(({ item, text }) => (item.kind === "tool" ? "tool" : text));
      if (rows.join("|") !== expected.join("|")) return `shows ${rows.join("|")}\n  instead of ${expected.join("|")}`;
      const body = host?.streamingContent ?? host?.content ?? "";
      const whole = ended || traits.plain ? bodyOf(turn, turn.sent, traits.plain) : "";
      if (body !== whole) return `says ${body}\n  instead of ${whole}`;
    }
    return ended && host?.agentStatus !== "done" ? "still runs" : undefined;
  }

  #backwards(host: Message): string | undefined {
    const ranks = (host.activities ?? []).map((row): [string, number] => [row.itemId ?? "", rankOfRow(row)]);
    for (const [name, rank] of [...ranks, ["reply", rankOfHost(host)] as const]) {
      const key = `${host.turnId} ${name}`;
      if (name && rank < (this.#ranks.get(key) ?? 0)) return `goes back: ${name}`;
      this.#ranks.set(key, rank);
    }
    return undefined;
  }
}
