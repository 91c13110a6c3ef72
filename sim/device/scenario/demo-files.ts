import type { FirstFile } from "../files/folder.ts";

const note = (title: string, ...lines: string[]) => `# ${title}\n\n${lines.join("\n\n")}\n`;

const HOUSEHOLD = ["Cellar", "Kitchen", "Roof", "Garden", "Windows", "Boiler"];
const ROOMS = ["Living room", "Study", "Mia’s room", "Bathroom", "Attic"];
const SUBJECTS = ["Maths", "History", "Biology", "Art"];
const YEARS = [2022, 2023, 2024, 2025, 2026];

const repairs = HOUSEHOLD.flatMap((place) =>
  YEARS.slice(-3).map((year) => [
    `Household/Repairs/${place}/${year}.md`,
    note(`${place}, ${year}`, "What was done, by whom, and what it has cost.", `The next look is due in ${year + 1}.`),
  ]),
);
const insurance = ["Home", "Car", "Travel", "Liability"].map((name) => [
  `Household/Insurance/${name}.md`,
  note(`${name} insurance`, "Pays when something gets broken by accident.", "Number 20 418 77."),
]);
const readings = YEARS.map((year) => [
  `Household/Energy/Meter ${year}.csv`,
  ["month,kWh", ...Array.from({ length: 12 }, (_, at) => `${at + 1},${Math.round(700 + 500 * Math.cos(at / 2))}`)].join(
    "\n",
  ),
]);
const floors = ROOMS.map((room, at) => [
  `Cabin/Floor plans/${room}.svg`,
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 300"><rect x="${120 - at * 12}" y="40" width="${160 + at * 24}" height="220" fill="none" stroke="#14586c" stroke-width="6"/><text x="200" y="158" font-size="24" text-anchor="middle">${room}</text></svg>`,
]);
const school = SUBJECTS.flatMap((subject) =>
  Array.from({ length: 8 }, (_, at) => [
    `School/${subject}/Week ${String(at + 1).padStart(2, "0")}.md`,
    note(`${subject}, week ${at + 1}`, "Read the chapter, answer the three questions, and ask someone about the last."),
  ]),
);
const taxes = YEARS.flatMap((year) => [
  [`Taxes/${year}/Summary.md`, note(`Taxes ${year}`, "All papers of the year are in this folder.")],
  [`Taxes/${year}/Donations.csv`, "to,amount\nLake rescue,120\nSchool library,80\n"],
  [`Taxes/${year}/Letters/Answer.txt`, "Dear Sir or Madam,\n\nthank you for your letter.\n"],
]);
const chinese = ["红烧肉", "麻婆豆腐", "番茄炒蛋", "清蒸鱼"].map((name) => [
  `菜谱/家常菜/${name}.md`,
  note(name, "把材料洗净，切好备用。", "小火慢慢做，不要着急。"),
]);

const mine: Record<string, string> = Object.fromEntries([
  ...repairs,
  ...insurance,
  ...readings,
  ...floors,
  ...school,
  ...taxes,
  ...chinese,
  ["Cabin/Guest book.md", note("Guest book", "Leave a line before you go.")],
  [
    `Cabin/${"Everything that has to be done before the first frost, in the order in which it has to be done, ".repeat(2)}by hand.md`,
    note("Before the first frost", "Water off. Stove clean. Shutters closed."),
  ],
] as [string, string][]);

const below = (folder: string, files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [`${folder}/${path}`, text]));

/** What a family keeps on its device beside the pictures, and on two disks. */
export const familyFiles: Record<string, FirstFile> = {
  ...below("/data/user", mine),
  ...below("/data/context", {
    "Robin’s laptop/codex/sessions/2026/11/rollout-1.jsonl":
      '{"type":"session_meta","payload":{"cwd":"/home/robin/shed"}}\n',
    "Robin’s laptop/claude_code/projects/shed/notes.jsonl": '{"type":"user","cwd":"/home/robin/shed"}\n',
  }),
  ...below("/data/memory", {
    "2026/December.md": note("December", "Wood was ordered, and the boiler was looked after."),
    "2026/November.md": note("November", "The bill was 412 kWh higher than a year before."),
  }),
  ...below("/mnt/Holiday disk", {
    "Lake/Packing list.md": note("Packing list", "Boots. Lamp. Matches."),
    "Lake/Route.txt": "North along the shore, then left at the chapel.\n",
    "Read me.txt": "Pictures of the summer go here.\n",
  }),
  ...below("/mnt/Old backup", { "2019/Letters.txt": "An old letter.\n" }),
};
