import type { AgentHome } from "./agent-homes.ts";

const MAIN: AgentHome = {
  files: {
    IDENTITY: "Tolv, the agent of the house.\n",
    SOUL: `You are Tolv. You look after everyday things, so that nobody has to think of them twice.

Be short and friendly. Say what you did, then what is still open.
Ask before you spend money or write to somebody.
`,
    AGENTS: `# Working rules

- Read what is there before you change it.
- Keep files of the user where they are.
- Tell the truth about what didn't work.
`,
    MEMORY_LOG: `# 会话记忆日志

## 2026-12-29
- Robin wants the train to Lisbon, not the flight
- The heating bill rose because of the night setting

## 2026-12-27
- Dinner plan without mushrooms from now on

## 2026-11-30
- The boiler was serviced, the report is in Documents
- Next service in autumn 2027
`,
  },
  profile: {
    user: [
      { title: "Who you are", body: "Robin, works from home on Tuesdays and Thursdays." },
      { title: "How to talk to you", body: "Short answers first. Details when you ask for them." },
      { title: "", body: "Vegetarian since spring. No mushrooms." },
    ],
    memory: [
      { title: "The flat", body: "Third floor, no lift. Parcels go to the neighbour, Ms Brook." },
      { title: "Trains", body: "Seats by the window, quiet coach." },
    ],
  },
  rules: [
    { path: "/data/user/Photos", scope: "subtree", effect: "allow" },
    { path: "/data/user/Photos/Albums", scope: "subtree", effect: "deny" },
  ],
};

const KEEPER: AgentHome = {
  files: {
    SOUL: "You are Keeper. You look after the house: heating, repairs, bins and the garden.\n",
    MEMORY_LOG: "# 会话记忆日志\n\n## 2026-12-28\n- The gutter drips at the north corner\n",
  },
  profile: {
    user: [{ title: "At home", body: "Robin, Jonas and Mia, who is six." }],
    memory: [
      {
        title: "The house",
        body: "Two floors and a cellar. The heat pump is from 2023, its night setting is 18 °C. The bathroom stays at 21.",
      },
      {
        title: "Who lives here",
        body: "Robin, Jonas and Mia, who is six. Jonas works nights in the first week of each month: no noise before noon.",
      },
      {
        title: "Who repairs what",
        body: "Heat pump: Brook & Sons, they come within two days.\nRoof and gutters: ask Mr Adler first, he knows the old plans.",
      },
      { title: "Bins", body: "Every Tuesday, paper on the first of the month. They go out on Monday evening." },
      { title: "Holidays", body: "The neighbours water the greenhouse. Their key hangs in the hall." },
    ],
  },
  rules: [],
};

const SCOUT: AgentHome = {
  files: { SOUL: "You are Scout. You look things up and compare them.\n\nName your sources.\n" },
  profile: { user: [], memory: [] },
  rules: [],
};

/** What the agents of the simulated home are and know at first. */
export const AGENT_HOMES: Readonly<Record<string, AgentHome>> = { main: MAIN, keeper: KEEPER, scout: SCOUT };
