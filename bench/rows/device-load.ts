import { chatStateOf } from "#sim/device/chat/state.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { type Row, timeOf } from "../row.ts";

const steps: Step[] = [
  { think: "First the calendar, then the weather." },
  { tool: "read_calendar", args: { day: "Saturday" }, result: "free until 14:00" },
  { say: "Saturday is free until two, and it stays dry. ".repeat(8) },
];
const turns = Array.from({ length: 100 }, (_, at) => ({ user: `Question ${at}`, steps }));
const sessions = Array.from({ length: 200 }, (_, at) => ({ agent: "main", title: `Session ${at}`, turns }));

export default {
  name: "A simulated device loads 200 conversations of 100 turns",
  unit: "ms",
  goal: { value: 1000 },
  rounds: 3,
  prepare: () => ({ ours: () => timeOf(() => chatStateOf(Date.now(), { name: "large", sessions, turns: [] })) }),
} satisfies Row;
