import { LAKE_FOLDER, lakePictures } from "./demo-pictures.ts";
import type { Step, StoredSession, StoredTurn } from "./steps.ts";

const entry = (path: string, type: string, size: number) => {
  const name = path.slice(path.lastIndexOf("/") + 1);
  return { ref_id: path, name, path, session_id: "", preview_path: "", size, mtime: 1_786_000_000, type };
};

/** Pictures that a search has found, below the row of that search. */
export const findPictures: Step[] = [
  {
    card: {
      id: "remembered",
      kind: "memory.citations",
      payload: {
        items: [
          { id: "m1", source: "USER.md", excerpt: "Spends two weeks at Lake Velen every August, with Jon and Mia." },
          { id: "m2", source: "MEMORY.md", excerpt: "Photos from the lake are in Photos, in their own folder." },
        ],
      },
    },
  },
  { tool: "search_files", args: { query: "lake", folder: "Photos" }, takes: 700, result: "7 files" },
  {
    card: {
      kind: "content.media",
      payload: {
        source: "search",
        call_id: "last",
        items: [
          ...Object.entries(lakePictures).map(([path, picture]) => entry(path, "image", picture.length)),
          entry(`${LAKE_FOLDER}/Boat licence.pdf`, "document", 14_718),
        ],
      },
      fallback_text: "7 files from Lake Velen",
    },
  },
  { say: "These are all from last August: six pictures, and the boat licence that lay among them." },
];

const otherCards: StoredTurn[] = [
  {
    user: "By the way, Mia is allergic to hazelnuts now.",
    steps: [
      { say: "Thank you, I’ll watch out for that in recipes and on shopping lists." },
      {
        card: {
          kind: "memory.saved",
          payload: {
            items: [{ id: "m3", source: "user", excerpt: "Mia is allergic to hazelnuts (told on 28 December)." }],
          },
        },
      },
    ],
  },
  {
    user: "Could someone keep an eye on the garden while we’re away?",
    steps: [
      {
        say: "I can look at the weather and the soil sensors. For the watering itself there is an agent that does it better.",
      },
      {
        card: {
          category: "interactive",
          kind: "agent-template.recommendation",
          payload: {
            template_id: "garden-keeper",
            title: "Garden keeper",
            reason: "Waters by soil and forecast, and tells you when a plant looks unwell.",
          },
        },
      },
      {
        card: {
          kind: "artifact.recommendation",
          payload: {
            title: "A watering plan as a page",
            reason: "Your neighbour could open it on the phone and tick off what is done.",
            confidence: 0.8,
            artifact_type: "page",
          },
        },
      },
    ],
  },
  {
    user: "Where exactly is the house?",
    steps: [
      { say: "On the north shore, the last one before the forest." },
      // Newer than any client.
      {
        card: { kind: "content.map", v: 3, payload: {}, fallback_text: "Lake Velen, north shore · 57.31° N, 14.02° E" },
      },
    ],
  },
  {
    user: "Can my friends reach you, too?",
    steps: [
      { say: "Yes, over these two:" },
      {
        card: {
          kind: "content.summary",
          payload: {
            title: "Messengers",
            lines: [],
            refs: [
              { kind: "channel", ref_id: "telegram", name: "Telegram · connected" },
              { kind: "channel", ref_id: "discord", name: "Discord · waiting for you to sign in" },
            ],
          },
        },
      },
    ],
  },
  {
    user: "Put our two weeks into the calendar, please.",
    steps: [
      { say: "I’d need your calendar for that." },
      {
        card: {
          category: "interactive",
          kind: "connector.connect",
          payload: { provider: "family_calendar", blocking: false },
          fallback_text: "Connect your calendar, and I’ll keep it up to date.",
        },
      },
    ],
  },
  {
    user: "And a cargo bike for the way there?",
    steps: [
      { say: "Scout has looked into that already." },
      {
        card: {
          category: "interactive",
          kind: "interactive.notice",
          payload: {
            code: "agent_unavailable",
            cta: "open_agent",
            reason: "scout",
            recoverable: true,
            will_retry: false,
          },
        },
      },
    ],
  },
  {
    user: "Print the pictures as a book, please.",
    steps: [
      { tool: "image_generate", args: { prompt: "cover" }, status: "error", result: "timeout" },
      {
        card: {
          category: "interactive",
          kind: "interactive.notice",
          payload: { code: "provider_timeout", cta: "retry", reason: "", recoverable: true, will_retry: false },
        },
      },
      { fail: { code: "provider_timeout", message: "504", recoverable: true } },
    ],
  },
];

/** A conversation with everything that can hang on an answer. */
export const lakeSession: StoredSession = {
  agent: "main",
  id: "morvane:u1:main:lake-pictures",
  title: "Pictures from the lake",
  turns: [{ user: "Find the pictures from the lake.", steps: findPictures }, ...otherCards],
};

const divider = (reason: string) =>
  `\`\`\`morvane-card\n${JSON.stringify({ reason, archived_session_id: "morvane:u1:main:pantry-1" })}\n\`\`\``;

/** The chat of an app, which was begun anew. */
export const pantrySession: StoredSession = {
  agent: "main",
  id: "morvane:u1:main:pantry",
  title: "The pantry app",
  turns: [
    { steps: [{ say: divider("modification_done") }] },
    {
      user: "In the meeting we said that it should warn us a week ahead. Can it?",
      quotes: [
        {
          role: "assistant",
          text: "Jon wants to know a week before something runs out.",
          meeting_id: "rec-kitchen",
          meeting_title: "Kitchen table, Sunday",
          meeting_duration: "24:10",
        },
      ],
      steps: [{ say: "Yes. From tomorrow on the app marks everything that runs out within seven days." }],
    },
  ],
};
