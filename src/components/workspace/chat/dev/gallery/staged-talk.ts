import { framesOf } from "#sim/device/scenario/scripted.ts";
import type { Step } from "#sim/device/scenario/steps.ts";

export const TALK_MS = 40_000;
export const AGENT_BEGINS_MS = 1800;

type Stage = { id: string; at: number; name: string; steps?: Step[] };

const search = (query: string, result: string, takes = 900): Step => {
  return { tool: "web_search", args: { query }, takes, result, source: { kind: "builtin", id: "web", label: "Web" } };
};

/** One talk, stage by stage. Each lasts until the next one begins. */
export const stages: readonly Stage[] = [
  { id: "idle", at: 0, name: "Nothing yet" },
  { id: "submitted", at: 800, name: "Asked" },
  { id: "thinking", at: AGENT_BEGINS_MS, name: "Begins" },
  {
    id: "reasoning",
    at: 3000,
    name: "Thinks",
    steps: [{ think: "The price alone can’t explain it.\nCompare the amounts first, the price second.", every: 120 }],
  },
  {
    id: "tools",
    at: 6500,
    name: "Reads the bills",
    steps: ["October", "November", "December"].map((month) => ({
      tool: "read_file",
      args: { path: `Bill ${month}.pdf` },
      takes: 700,
      result: "41 lines",
      source: { kind: "builtin", id: "files", label: "Household / Energy" },
    })),
  },
  {
    id: "commentary",
    at: 9500,
    name: "Says what it found",
    steps: [{ say: "November stands out. I’ll look for a reason." }],
  },
  {
    id: "research",
    at: 12_500,
    name: "Looks further",
    steps: [
      search("heat pump night setback", "14 results", 1400),
      search("heat pump update November", "3 results", 1400),
    ],
  },
  {
    id: "findings",
    at: 16_500,
    name: "Weighs it",
    steps: [{ think: "The update reset the night setting.", every: 60 }],
  },
  {
    id: "verify",
    at: 19_500,
    name: "Checks it",
    steps: [{ tool: "terminal", args: { command: "python3 usage.py" }, takes: 2500, result: "heat pump  +399 kWh" }],
  },
  { id: "summary", at: 23_500, name: "Sums up", steps: [{ think: "Not the price, but the nights.", every: 60 }] },
  {
    id: "answer",
    at: 27_000,
    name: "Answers",
    steps: [
      {
        say: "It isn’t the price: the tariff rose by only 3 %. You used **412 kWh more** than a year ago, and nearly all of it went into the heat pump.\n\n- The update of 4 November set the nights back to 22 °C.\n- The hot water is now heated twice, at two and at four.\n\nSet the nights to 18 °C again, and the next bill is as it was.",
        chunk: 4,
        every: 150,
      },
    ],
  },
  { id: "complete", at: TALK_MS, name: "Done" },
];

const lengthOf = (steps: Step[]): number => {
  const begin = 1_000_000;
  const ids = { sessionId: "s", agentId: "main", turnId: "t", user: { text: "", clientMsgId: "m" }, at: begin };
  return (framesOf(steps, ids).at(-1)?.frame.ts ?? begin) - begin;
};

/** The agent's part as a script whose stages begin when they should. */
export function talkSteps(): Step[] {
  const steps: Step[] = [];
  for (const { at, steps: own = [] } of stages) {
    const missing = at - AGENT_BEGINS_MS - lengthOf(steps);
    if (missing > 0) steps.push({ wait: missing });
    steps.push(...own);
  }
  return steps;
}

/** The stage that is in force at a time of the talk. */
export const stageAt = (elapsed: number): Stage => stages.findLast(({ at }) => at <= elapsed) ?? stages[0]!;
