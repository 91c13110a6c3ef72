import { logLine } from "#shared/delegation-log.ts";
import type { Step, StoredSession } from "./steps.ts";

const said = (text: string) => logLine("assistant", text);
const called = (tool: string, what: string) => logLine("tool", `${tool} "${what}"`);

const STATIONS = ["Paris", "Hendaye", "Madrid", "Barcelona", "Badajoz", "Porto", "Lyon", "Irun"];

/** Somebody who is thorough: every day, every way, a line for each page that was read. */
function comparedTrains(pages: number): string[] {
  const lines = [
    said("First the direct ways, then those with a night in between. Prices change daily, so I’ll check each day."),
  ];
  for (let page = 0; lines.length < pages; page++) {
    const day = (page % 28) + 1;
    const via = STATIONS[page % STATIONS.length] ?? "Paris";
    const back = STATIONS[(page * 3 + 1) % STATIONS.length] ?? "Madrid";
    lines.push(called("web_fetch", `https://trains.example/lisbon?via=${via}&day=${day}`));
    if (page % 4 === 1) lines.push(called("read_file", `/data/agents/main/output/trip/fares-${via}.csv`));
    if (page % 9 === 5) {
      const price = 149 + ((page * 37) % 160);
      lines.push(
        said(
          `Over ${via} on the ${day}th it is ${price} € with seats, and ${20 + (page % 19)} hours. Over ${back} takes longer.`,
        ),
      );
    }
    if (page % 40 === 39) lines.push(called("write_file", `/data/agents/main/output/trip/fares-${via}.csv`));
  }
  lines.push(called("write_file", "/data/agents/main/output/trip/connections.md"));
  return lines;
}

const places = [
  said("Quiet means: no bar below, and not on a tram line. Graça and Campo de Ourique fit best."),
  called("web_search", "flat Graça Lisbon quiet garden two rooms"),
  called("web_fetch", "https://stay.example/graca/garden-flat"),
  called("vision_analyze", "/data/agents/main/output/trip/garden-flat.jpg"),
  said(
    "The garden is real, and the bedroom faces it.\n\n| Flat | A night | Noise |\n| --- | ---: | --- |\n| Garden flat | 104 € | none |\n| Top floor | 96 € | church bells |",
  ),
  called("terminal", "python3 distance.py --from graca --to station"),
  called("write_file", "/data/agents/main/output/trip/places.md"),
];

const outings = [
  called("session_search", "Mia likes"),
  said("Mia is six and likes animals and boats."),
  called("web_search", "Lisbon with children oceanarium tram beach"),
  called("web_fetch", "https://oceanarium.example/visit"),
];

const team = (pages: number, pace: number): Step => ({
  delegate: [
    {
      goal: "Compare train connections to Lisbon for every day in May. Save them to `/data/agents/main/output/trip/connections.md`",
      takes: 9000 * pace,
      preview: "Two changes, 27 hours, from 149 €",
      log: comparedTrains(pages),
    },
    {
      goal: "Find a quiet place to stay",
      takes: 2500 * pace,
      preview: "Three flats in Graça below 110 €",
      log: places,
    },
    {
      goal: "Collect things to do with children",
      takes: 1500 * pace,
      preview: "Oceanarium, tram 28, the beach at Carcavelos",
      log: outings,
    },
  ],
});

/** Three sub-agents look at the same time. */
export const askTeam: Step[] = [
  { think: "Three separate questions; three helpers can look at the same time." },
  team(700, 1),
  {
    say: "All three are back:\n\n- **Getting there:** the night train with two changes, 27 hours, from 149 €\n- **Staying:** a flat in Graça with a small garden, 104 € a night\n- **With children:** the Oceanarium, tram 28 early in the morning, the beach at Carcavelos",
  },
];

/** Work that was handed on earlier and can be read. */
export const tripSession: StoredSession = {
  agent: "main",
  id: "morvane:u1:main:lisbon",
  title: "Lisbon in May",
  turns: [
    {
      user: "We’d like to go to Lisbon in May, by train, with Mia. What do we need to know?",
      steps: [{ think: "Three separate questions." }, team(2400, 40), ...askTeam.slice(2)],
    },
    {
      user: "And who looks after the house? Ask Keeper and Scout.",
      steps: [
        {
          by: "agent_call",
          delegate: [
            {
              goal: "Which rooms need someone while the family is away?",
              takes: 20_000,
              log: [
                called("home", "rooms"),
                said("The greenhouse, because of its window, and the letter box. The rest looks after itself."),
              ],
            },
            {
              goal: "Who in the street looks after houses?",
              takes: 31_000,
              status: "failed",
              log: [called("web_search", "house sitter"), said("The page of the neighbourhood doesn’t open.")],
            },
          ],
        },
        { say: "Only the greenhouse and the letter box need someone. Scout couldn’t reach the neighbourhood’s page." },
        {
          card: {
            kind: "content.summary",
            payload: {
              title: "Asked two agents",
              lines: [],
              refs: [
                { kind: "session", ref_id: "morvane:u1:keeper:house", name: "Keeper: rooms that need someone" },
                { kind: "session", ref_id: "morvane:u1:scout:sitter", name: "Scout: who looks after houses" },
              ],
            },
          },
        },
      ],
    },
  ],
};
