import type {
  AppActivity,
  CompactionActivity,
  SubagentActivity,
  ThinkingActivity,
  ToolRecord,
} from "#src/utils/chat/timeline/records.ts";
import { timelineRowsView } from "#src/utils/chat/timeline/views/rows.ts";
import { ItemTimeline } from "../timeline/item-timeline.tsx";

const thought = "The letter names another model than the type plate.\nCheck the plate first.";

const thinking = (status: ThinkingActivity["status"], text = thought): AppActivity => ({
  kind: "thinking",
  id: `${status}${text}`,
  text,
  status,
  ...(status !== "streaming" && { durationMs: 6000 }),
});
const tool = (facts: Partial<ToolRecord>, id = JSON.stringify(facts)): AppActivity => ({
  kind: "tool",
  id,
  tool: { name: "web_fetch", status: "success", displayArgs: { args_summary: "https://example.com/prices" }, ...facts },
});
const agent = (facts: Partial<SubagentActivity>): AppActivity => ({
  kind: "subagent",
  id: JSON.stringify(facts),
  goal: "Heat pump log",
  ...facts,
});
const compaction = (status: CompactionActivity["status"]): AppActivity => ({
  kind: "context_compaction",
  id: status,
  status,
});
const files = { kind: "builtin", id: "files", label: "Household / Energy" };
const group = (count: number, last = "success") =>
  Array.from({ length: count }, (_, at) =>
    tool(
      {
        name: "read_file",
        source: files,
        status: at === count - 1 ? last : "success",
        displayArgs: { args_summary: `Bill ${at + 1}.pdf` },
        output: "41 lines",
      },
      `${count}${last}${at}`,
    ),
  );

const states: [string, AppActivity[]][] = [
  [
    "Thinking",
    [thinking("streaming", ""), thinking("streaming"), thinking("done"), thinking("aborted"), thinking("done", "")],
  ],
  [
    "Tools",
    [
      tool({ status: "running" }),
      tool({ displayResult: { summary: "Day 31 ct, night 24 ct", content_type: "text" } }),
      tool({ status: "error", output: '{"error":"timeout","after_ms":10000,"api_key":"k3y"}' }),
      tool({ status: "aborted" }),
      tool({
        name: "mcp_archive_find",
        label: "Find in the archive",
        status: "error",
        displayArgs: { args_summary: "tariff 2024" },
        args: '{"query":"tariff 2024","folders":["Household","Taxes"],"options":{"fuzzy":true}}',
        displayResult: {
          summary: Array.from({ length: 60 }, (_, at) => `${at + 1}. Tariff sheet ${at + 1}`).join("\n"),
          content_type: "markdown",
          truncated: true,
          bytes: 245_760,
        },
      }),
      tool({ name: "app_data", displayArgs: {}, output: "private" }),
    ],
  ],
  [
    "Groups",
    [
      ...group(3, "running"),
      thinking("done", "And the others."),
      ...group(4, "error"),
      thinking("done", "All of them."),
      ...group(200),
    ],
  ],
  [
    "Helpers",
    [
      agent({ status: "running" }),
      agent({ status: "completed", preview: "found a change on 4 November" }),
      agent({ status: "failed", preview: "the log is empty" }),
      { kind: "subagent", id: "nameless", status: "running" },
    ],
  ],
  ["Memory", [compaction("running"), compaction("done"), compaction("error")]],
];

const turnOf = (name: string) => ({ terminal: false, messageId: name, turnKey: name });
const turns = new Map(states.map(([name]) => [name, turnOf(name)]));

/** Every kind of row in every state, as it stands in a turn that runs. */
export const RowStates = () =>
  states.map(([name, activities]) => (
    <section key={name} data-specimen={name} className="px-4">
      <h2 className="border-b border-line pb-2 text-caption text-tertiary">{name}</h2>
      <ItemTimeline
        model={timelineRowsView({ hostBody: false }, activities)}
        expanded
        feedback={{ kind: "turn-head" }}
        turn={turns.get(name) ?? turnOf(name)}
      />
    </section>
  ));
