import { computerTurns } from "./demo-computer.ts";
import { connectorTurns } from "./demo-connectors.ts";
import { cardSession, cardTurns } from "./demo-reply-cards.ts";
import { findPictures, lakeSession, pantrySession } from "./demo-cards.ts";
import { papersSession } from "./demo-papers.ts";
import { lakePictures } from "./demo-pictures.ts";
import { planTurnsAbroad, startTurnsAbroad } from "./demo-starts-abroad.ts";
import { startTurns } from "./demo-starts.ts";
import { askTeam, tripSession } from "./demo-team.ts";
import { longAnswer } from "./long-answer.ts";
import type { Scenario, Step } from "./steps.ts";

const moveCopies: Step[] = [
  { tool: "move_to_recycle_bin", args: { files: 312 }, takes: 1200, result: "312 files moved" },
  { say: "Done. The 312 copies are in the recycle bin and can be restored for 30 days." },
];

const LAKE = "/data/agents/main/output/k3PzWq8LmT2a";
const HEATING = "/data/agents/main/output/h7RnYc4VbX9e";

/** What a fresh home holds: three agents, some weeks of conversations, and an answer to each of a few words. */
export const demoScenario: Scenario = {
  name: "a home with three agents",
  looksUp: true,
  agents: [
    { id: "main", name: "Tolv", isMain: true },
    { id: "scout", name: "Scout" },
    { id: "keeper", name: "Keeper" },
  ],
  files: lakePictures,
  sessions: [
    {
      agent: "main",
      id: "morvane:u1:main:weekend",
      title: "Weekend at the lake",
      turns: [
        {
          user: "What should we pack for two days at the lake? Four people, and Mia is six.",
          steps: [
            { think: "Four people, one child, two days. The forecast matters more than a long list." },
            {
              tool: "weather_forecast",
              args: { place: "Lake Velen", days: 2 },
              result: "Saturday 19°, sun. Sunday 15°, rain from noon.",
              label: "Weather forecast",
            },
            {
              say: "Saturday is warm and dry, Sunday turns wet around noon. The whole list is in `packing-list.md`; in short:\n\n- **Everyone:** swimwear, a towel, a warm layer, rain jacket\n- **Mia:** arm floats, a second set of dry clothes, the small rubber boots\n- **Shared:** sunscreen, first-aid kit, head torch, cards for Sunday afternoon\n\nThe boots were last seen in the cellar, shelf 2.",
            },
            {
              make: [
                { path: `${LAKE}/packing-list.md`, size: 944 },
                { path: `${LAKE}/lake-map.png`, size: 38_258 },
                { path: `${LAKE}/hut-booking.pdf`, size: 14_975 },
                { path: `${LAKE}/sunset.webm`, size: 32_727 },
                { path: `${LAKE}/leaving-chime.wav`, size: 16_044 },
              ],
            },
          ],
        },
        {
          user: "Great. Can you remind me on Friday evening?",
          steps: [
            {
              tool: "create_reminder",
              args: { text: "Pack for the lake", at: "Friday 18:00" },
              result: "Reminder created",
              label: "Reminder",
            },
            { say: "Done. I'll remind you on Friday at 18:00 and put the list next to it." },
          ],
        },
      ],
    },
    {
      agent: "main",
      id: "morvane:u1:main:heating",
      title: "Why the heating bill rose",
      turns: [
        {
          user: "Our heating bill is 18 % higher than last year. Why?",
          steps: [
            {
              todo: [
                ["Read both bills", "completed"],
                ["Compare with outside temperatures", "completed"],
                ["Check the heating times", "completed"],
              ],
            },
            { tool: "read_document", args: { path: "/documents/heating-2026.pdf" }, result: "12 pages" },
            {
              say: "Two things add up:\n\n| Cause | Share |\n| --- | ---: |\n| Higher price per kWh | 11 % |\n| The study is heated at night since March | 7 % |\n\nThe winter itself was no colder than the last one. If nobody works in the study at night, lowering it to 16° from 22:00 brings the second part back. I have written that setting down in `night-setting.yaml`.",
            },
            {
              make: [
                { path: `${HEATING}/heating-chart.html`, size: 1632 },
                { path: `${HEATING}/heating-costs.csv`, size: 168 },
                { path: `${HEATING}/night-setting.yaml`, size: 127 },
              ],
            },
          ],
        },
      ],
    },
    papersSession,
    tripSession,
    lakeSession,
    pantrySession,
    {
      agent: "scout",
      id: "morvane:u1:scout:bikes",
      title: "Cargo bikes for two children",
      turns: [
        {
          user: "Find a cargo bike for two children that fits through a 78 cm door.",
          steps: [
            { think: "Width is the hard limit. Front loaders are 62 to 88 cm wide, longtails are narrower." },
            { tool: "web_search", args: { query: "cargo bike two children width 70 cm" }, result: "14 results" },
            {
              say: "Longtails fit easily, since they are no wider than their handlebar (about 68 cm). Of the front loaders, only the narrow ones pass.\n\nFor your door I would start with a **longtail**: both children sit behind you, and it still takes a week's shopping. Measure the turn behind the door too; these bikes are about 1.9 m long.",
            },
            { make: [{ path: "/data/agents/scout/output/b5JdSg1FoK6u/cargo-bikes.md", size: 368 }] },
          ],
        },
      ],
    },
    cardSession,
    {
      agent: "keeper",
      id: "morvane:u1:keeper:archive",
      title: "Household log",
      filler: 5000,
    },
    {
      agent: "keeper",
      id: "morvane:u1:keeper:recipes",
      title: "奶奶的菜谱",
      turns: [
        {
          user: "把奶奶手写的红烧肉菜谱整理成步骤。",
          steps: [
            { tool: "read_image", args: { path: "/photos/recipes/hongshaorou.jpg" }, result: "识别出 214 个字" },
            {
              say: "整理好了，四人份：\n\n1. 五花肉 800 克切成三厘米见方，冷水下锅焯水。\n2. 小火炒 40 克冰糖，到琥珀色时下肉翻匀。\n3. 加黄酒、生抽、老抽、姜片和热水，水没过肉。\n4. 小火炖 70 分钟，最后大火收汁。\n\n原稿在边上写着：“水要一次加够。”我把它保留在第三步的备注里了。",
            },
            { make: [{ path: "/data/agents/keeper/output/r8MwQx3ZtN7i/红烧肉.md", size: 372 }] },
          ],
        },
      ],
    },
  ],
  turns: [
    // In front of the others: Chinese words of one script may stand in a sentence of the other.
    ...startTurnsAbroad,
    ...planTurnsAbroad,
    ...startTurns,
    ...cardTurns,
    ...computerTurns,
    ...connectorTurns,
    {
      when: "party",
      repeat: true,
      steps: [
        { think: "The birthday is on Saturday. First the guests and the weather, then food, then who does what." },
        {
          todo: [
            ["Look at the calendar", "in_progress"],
            ["Check the weather", "pending"],
            ["Write the plan", "pending"],
          ],
        },
        {
          tool: "read_calendar",
          args: { from: "Saturday", to: "Saturday" },
          takes: 900,
          result: "Saturday: free until 14:00. Nine guests have said yes.",
          label: "Calendar",
        },
        {
          todo: [
            ["Look at the calendar", "completed"],
            ["Check the weather", "in_progress"],
            ["Write the plan", "pending"],
          ],
        },
        {
          tool: "weather_forecast",
          args: { place: "home", day: "Saturday" },
          takes: 700,
          result: "17°, dry until 19:00",
          label: "Weather forecast",
        },
        {
          todo: [
            ["Look at the calendar", "completed"],
            ["Check the weather", "completed"],
            ["Write the plan", "completed"],
          ],
        },
        {
          say: "Here is the plan for Saturday. It stays dry until seven, so the garden works.\n\n1. **11:00** Set up tables and the long lamp\n2. **13:00** Cake out of the oven\n3. **14:00** Nine guests arrive\n4. **16:30** Treasure hunt, six clues\n5. **18:30** Soup inside, before the rain\n\nShall I share it with Jon?",
        },
      ],
    },
    {
      when: "delete + twice",
      repeat: true,
      steps: [
        {
          tool: "find_duplicates",
          args: { path: "/photos" },
          takes: 800,
          result: "312 copies, 4.1 GB",
          label: "Find duplicates",
        },
        {
          approve: "I found 312 photos that exist twice, 4.1 GB in all. Shall I move the copies to the recycle bin?",
          on: {
            Approve: moveCopies,
            同意: moveCopies,
            else: [{ say: "All right, everything stays where it is." }],
          },
        },
      ],
    },
    { when: "ask the team", repeat: true, steps: askTeam },
    { when: "pictures from the lake", repeat: true, steps: findPictures },
    {
      when: "book + hut",
      repeat: true,
      steps: [
        { think: "The hut's page shows a free weekend. Booking costs money, so that press is not mine." },
        {
          tool: "browser_handover",
          args: { url: "https://huts.example/4" },
          takes: 600,
          result: JSON.stringify({
            success: true,
            ui_hint: { type: "takeover_browser", agent_id: "{agent}", browser_session_id: "huts", tab_id: "offer" },
          }),
          label: "Browser",
        },
        { say: "Hut 4 is free, 184 € for two nights. The page is open beside this chat; the last press is yours." },
      ],
    },
    {
      when: "report + heating",
      repeat: true,
      steps: [
        { think: "The figures are in the two bills. A table and a chart say more than a paragraph." },
        {
          tool: "write_file",
          args: { path: "heating-chart.html" },
          takes: 600,
          result: "1632 bytes written",
          label: "Write file",
        },
        {
          say: "Here is the report. `heating-chart.html` has the months side by side, `heating-costs.csv` the figures.",
        },
        {
          make: [
            { path: `${HEATING}/heating-chart.html`, size: 1632 },
            { path: `${HEATING}/heating-costs.csv`, size: 168 },
          ],
        },
      ],
    },
    { when: "a long answer", repeat: true, steps: [{ say: longAnswer(), chunk: 48 }] },
    {
      when: "break the connection",
      repeat: true,
      steps: [
        { say: "The connection breaks after this sentence." },
        { drop: "cut", socket: "all" },
        { wait: 600 },
        { say: "This one started while no one was listening, and nothing is lost.", chunk: 3, every: 80 },
      ],
    },
    {
      when: "let it fail",
      repeat: true,
      steps: [
        { think: "Asking the model." },
        { fail: { code: "provider_rate_limit", message: "429 Too Many Requests", recoverable: true } },
      ],
    },
    {
      when: "too long for the model",
      repeat: true,
      steps: [{ fail: { code: "context_overflow", message: "context length exceeded", recoverable: false } }],
    },
    {
      when: "other model",
      repeat: true,
      steps: [{ fail: { code: "provider_model_not_found", message: "404 no such model", recoverable: false } }],
    },
    {
      when: "without credits",
      repeat: true,
      steps: [{ fail: { code: "user_credits_insufficient", message: "insufficient credits", recoverable: false } }],
    },
  ],
};
