import { COMMENT_CLOSE, CREATION_CLOSE, CREATION_OPEN, CREATION_RESULT_OPEN } from "#shared/chat-wire.ts";
import { weekly } from "../weekly.ts";
import type { Scenario, Step } from "./steps.ts";

const photos = "/data/user/Photos";
const yes = (steps: Step[]) => ({ Approve: steps, 同意: steps });

const sortScans: Step[] = [
  { tool: "move_files", args: { files: 46 }, takes: 900, result: "46 files moved", label: "Move files" },
  { say: "Done. The 46 scans are now in folders by year, each named after its first line." },
];

const askForFolder: Step[] = [
  { think: "The scans are in the user's own folders, which I may not change without asking." },
  {
    approve: "The scans are in two of your own folders. To sort them, I need to open and move them.",
    card: { permission_request: { paths: ["/data/user/Documents/Scans", "/data/user/Inbox"] } },
    on: {
      "You may use these files.": sortScans,
      "你可以使用这些文件。": sortScans,
      else: [{ say: "Then I leave both folders alone. You can also drop the scans into this chat." }],
    },
  },
];

const blurred = ["Lake 014", "Lake 015", "Lake 016", "Birthday 102", "Birthday 103"].map(
  (name) => `${photos}/2026/${name}.jpg`,
);
const askToDelete: Step[] = [
  { tool: "find_blurred", args: { path: photos }, takes: 700, result: "5 of 1,208 photos", label: "Look for blur" },
  {
    approve:
      "Five photos are so blurred that you can’t tell who’s in them. There’s a sharp one from the same minute for each.",
    card: { delete_confirm: { paths: blurred } },
    on: {
      ...yes([
        { tool: "delete_files", args: { files: 5 }, takes: 500, result: "5 files deleted", label: "Delete files" },
        { say: "The five are gone. They can be restored from the recycle bin for 30 days." },
      ]),
      else: [{ say: "I kept all five." }],
    },
  },
];

const askToChange: Step[] = [
  {
    approve: "The rooms are heated to 22 °C all night. A cold week costs about 21 € less with the old setting.",
    card: {
      workspace_change: {
        title: "Change the night setting?",
        description: "22 → 18 °C from half past ten. The bathroom stays at 21.",
      },
    },
    on: {
      ...yes([{ say: "Changed. Tonight is the first night at 18 °C." }]),
      else: [{ say: "All right, it stays at 22 °C." }],
    },
  },
];

const bars = [264, 402, 611, 801].map(
  (kwh, at) =>
    `<rect x="${40 + at * 130}" y="${330 - kwh / 3}" width="84" height="${kwh / 3}" rx="6"/><text x="${82 + at * 130}" y="${320 - kwh / 3}">${kwh}</text><text x="${82 + at * 130}" y="356">${["Oct", "Nov", "Dec", "Jan"][at]}</text>`,
);
const chart = `<!doctype html><meta charset="utf-8"><title>Heat pump</title><style>body{margin:0;display:grid;place-items:center;height:100vh;font:500 16px system-ui;color:#1a2225}svg{width:92%}rect{fill:#14586c}text{text-anchor:middle}</style><svg viewBox="0 0 560 370">${bars.join("")}</svg>`;

const makeAlbum = (done: number): Step => {
  const label = ["Choose the photos", "Put them in order", "Lay out 36 pages", "Write the PDF"];
  return {
    show: {
      async_task: {
        title: "Photo album 2026",
        status: done < 4 ? "running" : "done",
        elapsedMs: done * 1200,
        stages: label.map((label, at) => ({
          label,
          status: at < done ? "completed" : at === done ? "in-progress" : "pending",
        })),
        ...(done === 4 && { resultSummary: "36 pages, 124 photos" }),
      },
      sub_tasks: [
        { id: "faces", label: "Find photos with Grandma", status: done > 1 ? "succeeded" : "running" },
        {
          id: "places",
          label: "Name the places",
          status: done > 2 ? "failed" : done > 0 ? "running" : "queued",
          errorReason: "11 photos don't say where they were taken.",
        },
      ],
    },
  };
};

const RECIPES = {
  "Lentil soup":
    "For three, 40 minutes:\n\n- 200 g of brown lentils\n- 2 onions, 2 carrots, 2 potatoes\n- 1 l of stock, a dash of vinegar\n\n1. Fry the onions until they are soft.\n2. Add the vegetables, the lentils and the stock, and let it simmer for 30 minutes.\n3. Season with vinegar, salt and pepper.",
  "Potato gratin":
    "For three, an hour and a quarter:\n\n- 800 g of potatoes, 1 onion\n- 250 ml of cream, 100 ml of milk\n- 80 g of cheese, nutmeg\n\n1. Slice the potatoes and the onion thinly, and layer them in a dish.\n2. Pour the seasoned cream and milk over them.\n3. Bake at 180 °C for 50 minutes, the last 15 with the cheese.",
  Pancakes:
    "For three, 30 minutes:\n\n- 250 g of flour, 3 eggs, half a litre of milk\n- 1 onion and 100 g of spinach for the filling\n\n1. Whisk flour, eggs, milk and a pinch of salt, and let it rest for 10 minutes.\n2. Fry the onion with the spinach.\n3. Bake thin pancakes and fill them.",
};
type Dish = keyof typeof RECIPES;
const dinner = (dish: Dish): Step[] => [
  { say: `${dish} it is. Everything but the onions is in the pantry; I put them on the list.` },
  { show: { suggestions: [`Show me the recipe for ${dish.toLowerCase()}`, "What else is on the list?"] } },
];
const recipeTurns: Scenario["turns"] = Object.entries(RECIPES).map(([dish, say]) => ({
  when: `recipe + ${dish}`,
  repeat: true,
  steps: [{ say }],
}));

const scheduled = (task: Record<string, unknown>) => `\`\`\`cron-summary\n${JSON.stringify(task)}\n\`\`\``;
const reminder = scheduled({
  job_id: "filter",
  name: "Clean the filter of the heat pump",
  schedule: "0 18 * * 5",
  next_run_at: weekly(Date.now(), 5, 18),
  source: "calendar",
});
const remind: Step[] = [
  { tool: "create_reminder", args: { at: "Friday 18:00" }, result: "Reminder created", label: "Reminder" },
  { say: `I'll remind you every Friday evening.\n\n${reminder}` },
];
export const proposed = (action: Record<string, unknown>) =>
  `\`\`\`morvane-cron-action\n${JSON.stringify(action)}\n\`\`\``;
const plan = {
  mode: "create",
  name: "What the house has used",
  schedule_human: "every Monday at 8",
  schedule: "0 8 * * 1",
  prompt: "Sum up what power, water and gas the house has used since last Monday, and what stands out.",
  deliver: { mode: "origin" },
};
const report = scheduled({ job_id: "report", name: "Heating report", schedule: "0 7 * * 1" });

const drawChart: Step[] = [
  { say: "The four months side by side, in kilowatt hours:" },
  { show: { canvas_preview: { title: "Heat pump", htmlContent: chart } } },
];

const layOutAlbum: Step[] = [
  { say: "I'm making the album. You can do other things in the meantime." },
  ...[0, 1, 2, 3].flatMap((done): Step[] => [makeAlbum(done), { wait: 1200 }]),
  makeAlbum(4),
  { show: { file_references: [{ path: `${photos}/Albums/Album 2026.pdf`, fileType: "pdf" }] } },
  { say: "The album is ready. It has one page for each trip, and the birthdays at the end." },
];

const askForDinner: Step[] = [
  { show: { option_chips: ["Lentil soup", "Potato gratin", "Pancakes"].map((label) => ({ id: label, label })) } },
  {
    ask: "Three dinners work with what is in the pantry. Which one?",
    on: {
      "Lentil soup": dinner("Lentil soup"),
      "Potato gratin": dinner("Potato gratin"),
      Pancakes: dinner("Pancakes"),
      else: [{ say: "I'll see what that needs and put it on the list." }],
    },
  },
];

const encoded = (data: Record<string, unknown>) => btoa(JSON.stringify({ version: 1, ...data }));
const proposal = encoded({
  type: "creation_recommendation",
  creation_type: "task",
  title: "Heating report every Monday",
  reason: "You have asked for it four Mondays in a row.",
  dedup_key: "heating-report",
  proposal_id: "heating-report",
  expires_at: 4_000_000_000,
  confidence: 0.9,
  action_receipts: true,
});
const recommend: Step[] = [
  {
    say: `The house took 212 kWh last week, 9 % less than before.\n\n${CREATION_OPEN}${proposal} ${COMMENT_CLOSE}Shall I write it every Monday?${CREATION_CLOSE}`,
  },
];
const receipt = (action: string) =>
  `${CREATION_RESULT_OPEN}${encoded({ type: "creation_recommendation_action_result", proposal_id: "heating-report", action, status: "accepted" })} ${COMMENT_CLOSE}`;
/** What the buttons of the recommendation say, in the languages of the pages. */
const decided = (action: string, answer: string, said: string[]) =>
  said.map((when) => ({ when, repeat: true, steps: [{ say: `${receipt(action)}\n\n${answer}` }] }));

/** Answers that bring each kind of card: what the agent asks for, what it is at, and what it has made. */
export const cardTurns: Scenario["turns"] = [
  ...decided("create", "Done. The first report comes on Monday.", ["yes, create", "请创建"]),
  ...decided("dismiss", "All right.", ["t create", "不用创建"]),
  ...decided("mute_session", "I keep that in mind.", ["no more such", "不要再在此对话中"]),
  ...decided("unmute_session", "Gladly. I'll speak up when something fits.", [
    "you may make such",
    "你可以再次在此对话中",
  ]),
  {
    when: "used + every monday",
    repeat: true,
    steps: [{ say: `I can do that on my own from now on. This is what I’d schedule:\n\n${proposed(plan)}` }],
  },
  {
    when: "day later",
    repeat: true,
    steps: [
      {
        say: `Then you get it half an hour later:\n\n${proposed({ ...plan, mode: "edit", job_id: "day", name: "What the day holds", schedule: "30 7 * * 1-5", schedule_human: "on weekdays at half past seven", prompt: "Look at our calendars, the weather and the bills. Tell us in five lines what the day holds." })}`,
      },
    ],
  },
  {
    when: "no more spelling",
    repeat: true,
    steps: [
      { say: `Shall I delete it?\n\n${proposed({ mode: "delete", job_id: "spelling", name: "Spelling with Mia" })}` },
    ],
  },
  { when: "weekly report", repeat: true, steps: recommend },
  { when: "remind + filter", repeat: true, steps: remind },
  { when: "sort + scans", repeat: true, steps: askForFolder },
  { when: "blurred", repeat: true, steps: askToDelete },
  { when: "night setting", repeat: true, steps: askToChange },
  { when: "heating + chart", repeat: true, steps: drawChart },
  { when: "make an album", repeat: true, steps: layOutAlbum },
  ...recipeTurns,
  {
    when: "else + on the list",
    repeat: true,
    steps: [{ say: "Onions, oat milk, dishwasher tabs and a birthday card for Ada." }],
  },
  { when: "dinner", repeat: true, steps: askForDinner },
  { when: "what + cook", repeat: true, steps: askForDinner },
];

/** The same, asked and answered some days ago. */
export const cardSession: NonNullable<Scenario["sessions"]>[number] = {
  agent: "keeper",
  id: "morvane:u1:keeper:odds",
  title: "Sunday odds and ends",
  turns: [
    { user: "Can you sort the scans?", steps: askForFolder },
    { user: "Delete what is too blurred to be of use.", steps: askToDelete },
    { user: "Why is it so warm at night?", steps: askToChange },
    { user: "Show me the heat pump as a chart.", steps: drawChart },
    { user: "Make an album of this year.", steps: layOutAlbum },
    { user: "What's for dinner?", steps: askForDinner },
    { user: "Remind me of the filter.", steps: remind },
    {
      user: "And the report of this week?",
      steps: [
        { say: `${report}\n\nThe house took 212 kWh, 9 % less than the week before. Nothing needs your attention.` },
      ],
    },
  ],
};
