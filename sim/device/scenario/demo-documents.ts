import { deckOf } from "../../documents/deck.ts";
import { pdfOf } from "../../documents/pdf.ts";
import { wordOf } from "../../documents/word.ts";
import { workbookOf } from "../../documents/workbook.ts";
import type { FirstFile } from "../files/folder.ts";
import { DOOR, PAPERS } from "./demo-papers.ts";

const MONTHS = "January February March April May June July August September October November December".split(" ");
const CARE = [
  "The outdoor unit draws its air through a filter. Clean it every October, before the cold comes.",
  "Switch the pump off and wait until the fan stands still. Push panel A up and take it off.",
  "Rinse the filter with warm water from the inside out, and let it dry in the shade.",
  "Put everything back and hold Reset for three seconds. The sign with the drop goes out.",
];

const manual = () =>
  pdfOf(
    Array.from({ length: 500 }, (_, at) => ({
      lines: [
        at === 0
          ? "Heat pump: manual"
          : `${at}  ${["Care", "Settings", "Signs", "Faults"][at % 4]} in ${MONTHS[at % 12]}`,
        ...Array.from({ length: 24 }, (_, line) => CARE[(at + line) % 4]!),
        ...(at % 50 === 22 ? ["空气过滤器每年清洗一次。"] : []),
        `${at + 1}`,
      ],
      ...(at === 0 && { linkTo: 22 }),
    })),
  );

const plan = () =>
  wordOf([
    { heading: "Heating through the winter" },
    "The study is no longer heated at night. That saves about 7 % of the bill.",
    {
      table: [
        ["Room", "Day", "Night"],
        ["Study", "20°", "16°"],
        ["Kitchen", "20°", "18°"],
        ["Mia", "19°", "18°"],
      ],
    },
    ...CARE,
    { link: "How heat pumps work", to: "https://example.com/heat-pumps" },
  ]);

const costs = () => {
  const rows = MONTHS.map((month, at) => {
    const cold = Math.round(90 + 80 * Math.cos((at / 12) * 2 * Math.PI));
    return [month, cold, Math.round(cold * 0.7), cold + Math.round(cold * 0.7)];
  });
  return workbookOf({
    Costs: [["Month", "Power", "Wood", "Sum"], ...rows],
    Suppliers: [
      ["Name", "Since"],
      ["North Grid", 2019],
      ["湖边木材", 2023],
    ],
  });
};

const talk = () =>
  deckOf([
    { title: "A warm house for less", lines: ["What we changed", "What it saves"], ground: "14586C" },
    { title: "Costs by room", chart: { Study: 31, Kitchen: 24, Living: 52, Mia: 18 } },
    { title: "Next steps", lines: ["Clean the filter in October", "Lower the night setting by one degree"] },
  ]);

const record = (type: string, minute: number, payload: object) =>
  JSON.stringify({ type, timestamp: `2026-05-04T18:${String(minute).padStart(2, "0")}:00Z`, payload });
const said = (role: string, minute: number, text: string) =>
  record("response_item", minute, { type: "message", role, content: [{ type: "output_text", text }] });
const session = [
  record("session_meta", 0, {
    session_id: "0196a3f2",
    cwd: "/home/robin/heating",
    cli_version: "0.31.0",
    originator: "terminal",
    base_instructions: { text: "You help with a **small** program that reads the heat pump's log." },
  }),
  said("user", 1, "The log has grown to 2 GB. Can you read it without loading all of it?"),
  said("assistant", 2, "Yes. I read it in windows:\n\n```ts\nfor await (const line of lines(file)) count(line);\n```"),
  said("user", 4, "Good, do that."),
].join("\n");

const FIRST_SHEET = `${DOOR}/camera-1.jpg`;
const second = (at: number) => `2026-05-04T07:12:${String(at).padStart(2, "0")}Z`;
const report = JSON.stringify({
  created_events: 1,
  analysis_complete: true,
  events: [
    {
      event_id: "door-1",
      occurred_at: second(6),
      sample_context: {
        kind: "sampled_context",
        requested_start: second(0),
        requested_end: second(20),
        sheets: [{ path: FIRST_SHEET, bytes: 18_014, frame_times: [second(2), second(6)], cell_indices: [0, 1] }],
      },
    },
  ],
});

/** Documents of all kinds. They are made when the device starts for the first time. */
export const documents: Record<string, FirstFile> = {
  [`${PAPERS}/Heat pump, manual.pdf`]: manual,
  [`${PAPERS}/Heating plan.docx`]: plan,
  [`${PAPERS}/Heating costs.xlsx`]: costs,
  [`${PAPERS}/A warm house.pptx`]: talk,
  [`${PAPERS}/pump.log`]: { logBytes: 2 * 1024 ** 3 },
  [`${PAPERS}/session.jsonl`]: session,
  [`${DOOR}/camera-0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a-events.json`]: report,
};
