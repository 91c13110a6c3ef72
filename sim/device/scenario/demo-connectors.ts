import {
  CONNECTOR_ENROLLMENT_INTENT_FENCE,
  CONNECTOR_SETUP_DRAFT_FENCE,
  HARDWARE_ENROLLMENT_INTENT_FENCE,
} from "#shared/chat-wire.ts";
import type { Scenario, Step } from "./steps.ts";

const fence = (label: string, value: object) => `\n\n\`\`\`${label}\n${JSON.stringify(value)}\n\`\`\``;
/** What a service has is told only where it was really asked. */
const using = (uses: string, name: string, action: string, found: readonly string[]): Step[] => [
  {
    uses,
    action,
    result: found.join("\n"),
    works: [{ say: `${name} has these:\n\n${found.map((one) => `- ${one}`).join("\n")}` }],
    otherwise: [{ say: `I couldn’t look into ${name}. What is missing stands above; nothing was read.` }],
  },
];

/** An agent that looks through the chat's camera, or asks for one. */
export const cameraTurn: Scenario["turns"][number] = {
  when: "camera",
  repeat: true,
  steps: [
    {
      sees: "Nobody is there, and the gate is shut.",
      otherwise: [
        {
          say: `I can watch the door for you. Which camera is it?${fence(HARDWARE_ENROLLMENT_INTENT_FENCE, { schema_version: "1", kind: "hardware", discovery_requested: true, requested_types: ["camera", "tv"] })}`,
        },
      ],
    },
  ],
};

/** Answers that need the user's accounts elsewhere, or things at home. */
export const connectorTurns: Scenario["turns"] = [
  {
    when: "notion",
    repeat: true,
    steps: using("notion", "Notion", "search_pages", ["Heating, what we decided", "Cabin, to do", "Recipes"]),
  },
  {
    when: "dropbox",
    repeat: true,
    steps: using("dropbox", "Dropbox", "search_files", ["Contract of the flat.pdf", "Insurance 2026.pdf"]),
  },
  {
    when: "mail",
    repeat: true,
    steps: using("gmail", "Gmail", "search_mail", [
      "Brook & Sons: Your appointment on Thursday",
      "School: Trip to the museum",
      "Water supplier: Reading the meter",
      "Library: Two books are due",
    ]),
  },
  ...["on my calendar", "calendar + today", "calendar + tomorrow", "my appointments", "when is the dentist"].map(
    (when) => ({
      when,
      repeat: true,
      steps: using("google-calendar", "Google Calendar", "list_events", [
        "Wednesday, 19:30: Parents’ evening",
        "Thursday, 14:00: Dentist, Robin",
        "Friday, 16:00: Swimming, Mia",
      ]),
    }),
  ),
  {
    when: "connect + move",
    repeat: true,
    steps: [
      { say: "For the move I’d need three things of yours." },
      {
        card: {
          category: "interactive",
          kind: "connector.connect",
          v: 2,
          payload: { providers: ["dropbox", "todoist", "github"], blocking: false },
          fallback_text: "Then I can keep lists, papers and plans in one place.",
        },
      },
    ],
  },
  {
    when: "propose a program",
    repeat: true,
    steps: [
      {
        say: `There’s a program that can read your notes.${fence(CONNECTOR_SETUP_DRAFT_FENCE, { version: 1, kind: "custom_mcp", config: { name: "Notes", transport: "stdio", bridge_config: { command: "demo-tools", args: ["--folder", "/home/notes"] } } })}`,
      },
    ],
  },
  {
    when: "print the part",
    repeat: true,
    steps: [
      {
        say: `The part can be printed at home.${fence(CONNECTOR_ENROLLMENT_INTENT_FENCE, { schema_version: "2", kind: "connector_enrollment", setup_requested: true, items: [{ resource_kind: "printer3d" }, { resource_kind: "protocol_endpoint", adapter_id: "mqtt" }] })}`,
      },
    ],
  },
];
