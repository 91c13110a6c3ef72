import type { Step } from "#sim/device/scenario/steps.ts";

const read = (path: string, status: "success" | "error" = "success"): Step => ({
  tool: "read_file",
  args: { path },
  takes: 260,
  result: status === "error" ? "The file is locked by another program." : `${path}\n41 lines`,
  status,
  source: { kind: "builtin", id: "files", label: "Household / Energy" },
});
const months = Array.from({ length: 36 }, (_, at) => {
  const month = String((at % 12) + 1).padStart(2, "0");
  return `Bill ${2024 + Math.floor(at / 12)}-${month}.pdf`;
});

/** One long turn with everything that can happen in it. */
export const longTurn: Step[] = [
  {
    think:
      "The bill names a higher price, but the price alone can't explain forty percent.\nCompare the amounts first, the price second.\nThe old bills are in Household, one for each month.",
    chunk: 5,
    every: 40,
  },
  { say: "I’ll compare the old bills first.", every: 30 },
  ...months.map((path, at) => read(path, at === 17 ? "error" : "success")),
  { think: "November stands out. The heat pump keeps a log of its own.", every: 40 },
  {
    tool: "terminal",
    args: { command: "python3 usage.py --by-day 2025-11 2026-11" },
    label: "",
    takes: 1800,
    result: "2025-11  402 kWh\n2026-11  801 kWh\n\nheat pump  +399 kWh\nkitchen      +6 kWh\nother        -2 kWh",
  },
  { compact: "succeeded", takes: 1400 },
  {
    delegate: [
      { goal: "Read the heat pump’s log", takes: 1400, preview: "found a change on 4 November" },
      { goal: "Ask the installer’s page for known faults", takes: 900, status: "failed" },
    ],
  },
  {
    tool: "web_fetch",
    args: { url: "https://example.com/prices" },
    takes: 900,
    status: "error",
    result: '{"error":"timeout","after_ms":10000}',
  },
  { tool: "web_search", args: { query: "heat pump night setback" }, takes: 1500, result: "14 results" },
  {
    say: "It isn’t the price: the tariff rose by only 3 %. You used **412 kWh more** than in November 2025, and nearly all of it went into the heat pump.\n\nSince 4 November it has also been running between one and five at night. Two things came with the update of that day:\n\n- the night setting went from 18 °C back to the factory’s 22 °C\n- the hot water is now heated twice, at two and at four, although nobody is up",
    chunk: 7,
    every: 30,
  },
];

export const stoppedTurn: Step[] = [
  { think: "This could take a while." },
  { tool: "terminal", args: { command: "find / -name '*.pdf'" }, takes: 4000, result: "" },
  { end: "interrupt" },
];

export const toolsOnly: Step[] = [
  { tool: "write_file", args: { path: "/notes/heating.md" }, result: "written" },
  {
    tool: "mcp_calendar_add",
    args: { title: "Clean the filter", at: "1 October" },
    result: "added",
    label: "Add to the calendar",
  },
];
