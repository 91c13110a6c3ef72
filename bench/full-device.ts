import { fileURLToPath } from "node:url";
import { chatStateOf } from "#sim/device/chat/state.ts";
import type { Step } from "#sim/device/scenario/steps.ts";

/** As a program it loads them once and tells its memory, in MB. */
export const program = fileURLToPath(import.meta.url);

const steps: Step[] = [
  { think: "First the calendar, then the weather." },
  { tool: "read_calendar", args: { day: "Saturday" }, result: "free until 14:00" },
  { say: "Saturday is free until two, and it stays dry. ".repeat(8) },
];
const turns = Array.from({ length: 100 }, (_, at) => ({ user: `Question ${at}`, steps }));
const sessions = Array.from({ length: 200 }, (_, at) => ({ agent: "main", title: `Session ${at}`, turns }));

/** 200 conversations of 100 turns. */
export const loadFullDevice = () => chatStateOf(Date.now(), { name: "full", sessions, turns: [] });

if (process.argv[1] === program) {
  Object.assign(globalThis, { device: loadFullDevice() });
  process.send?.(process.memoryUsage.rss() / 1e6);
}
