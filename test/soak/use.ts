import type { Scenario, Step } from "#sim/device/scenario/steps.ts";
import { type Random, randomFrom } from "../support/random.ts";

/** What happens while an answer is on its way. Each comes once in the first turns, which are the warming up. */
export const TROUBLES = [
  "reload",
  "nothing",
  "cut",
  "closed",
  "network change",
  "sleep",
  "switch",
  "hurry",
  "an hour later",
] as const;
export type Trouble = (typeof TROUBLES)[number];

/** One question and its answer, in one of the conversations. */
export type Turn = {
  at: number;
  conversation: string;
  question: string;
  /** The last words of the answer. */
  end: string;
  trouble: Trouble;
  steps: Step[];
};

/** Every conversation that is written in. */
export const conversations: readonly string[] = (
  "Boiler Tides Greenhouse Taxes Bicycle Birthday Attic Recipes Piano Holidays " +
  "Garden Insurance Roof Library Wine School Car Photos Neighbours Letters"
).split(" ");
/** Nobody writes there, so it looks the same before and after. */
export const QUIET = "Cellar";
const agent = "main";

const text = (words: number, random: Random) =>
  Array.from({ length: words }, () => "abcdefghij".slice(random(4), 5 + random(6))).join(" ");

/** An answer of everyday size: some thought, some tools, some formatted text, and a stop on the way. */
function answer(at: number, end: string, random: Random): Step[] {
  const looks = Array.from({ length: random(4) }, (_, tool) => ({
    tool: "read_file",
    args: { path: `notes/${at}-${tool}.md` },
    result: text(40, random),
  }));
  const points = Array.from({ length: 1 + random(6) }, () => `- **${text(2, random)}** ${text(12, random)}`).join("\n");
  return [
    { think: text(60, random) },
    ...looks,
    { say: `${text(40, random)}\n\n${points}\n\n`, holdAfter: 2, hold: `turn ${at}` },
    { say: `${text(80, random)}. ${end}` },
  ];
}

/** The same use for the same seed. Pages are loaded anew only in the first part, so that the last one has to last. */
export function planUse(turns: number, seed: number): Turn[] {
  const random = randomFrom(seed);
  return Array.from({ length: turns }, (_, at) => {
    const possible = at < turns / 4 ? TROUBLES : TROUBLES.filter((trouble) => trouble !== "reload");
    const end = `End of answer ${at}.`;
    return {
      at,
      conversation: conversations[at < conversations.length ? at : random(conversations.length)] ?? "",
      question: `Question ${at}: ${text(8, random)}?`,
      end,
      trouble: TROUBLES[at] ?? possible[random(possible.length)] ?? "nothing",
      steps: answer(at, end, random),
    };
  });
}

/** A device on which each conversation has a past, and which knows the answers. */
export const scenarioOf = (turns: Turn[]): Scenario => ({
  name: "soak",
  sessions: [QUIET, ...conversations].map((title) => ({
    agent,
    id: `morvane:u1:${agent}:${title.toLowerCase()}`,
    title,
    filler: 10,
  })),
  turns: turns.map(({ at, steps }) => ({ when: `question ${at}:`, steps })),
});
