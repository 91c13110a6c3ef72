import {
  CONNECTOR_ENROLLMENT_INTENT_FENCE,
  CONNECTOR_SETUP_DRAFT_FENCE,
  HARDWARE_ENROLLMENT_INTENT_FENCE,
} from "#shared/chat-wire.ts";
import type { Scenario, Step } from "./steps.ts";

const fence = (label: string, value: object) => `\n\n\`\`\`${label}\n${JSON.stringify(value)}\n\`\`\``;
const using = (uses: string, action: string, result: string, say: string): Step[] => [
  { uses, action, result },
  { say },
];

/** Answers that need the user's accounts elsewhere, or things at home. */
export const connectorTurns: Scenario["turns"] = [
  {
    when: "notion",
    repeat: true,
    steps: using("notion", "search_pages", "3 pages", "I looked for the page about the heating."),
  },
  {
    when: "dropbox",
    repeat: true,
    steps: using("dropbox", "search_files", "2 files", "I looked for the contract."),
  },
  {
    when: "mail",
    repeat: true,
    steps: using("gmail", "search_mail", "4 letters", "I looked for letters from the installer."),
  },
  {
    when: "connect",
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
  },
  {
    when: "propose",
    repeat: true,
    steps: [
      {
        say: `There’s a program that can read your notes.${fence(CONNECTOR_SETUP_DRAFT_FENCE, { version: 1, kind: "custom_mcp", config: { name: "Notes", transport: "stdio", bridge_config: { command: "demo-tools", args: ["--folder", "/home/notes"] } } })}`,
      },
    ],
  },
  {
    when: "printer",
    repeat: true,
    steps: [
      {
        say: `The part can be printed at home.${fence(CONNECTOR_ENROLLMENT_INTENT_FENCE, { schema_version: "2", kind: "connector_enrollment", setup_requested: true, items: [{ resource_kind: "printer3d" }, { resource_kind: "protocol_endpoint", adapter_id: "mqtt" }] })}`,
      },
    ],
  },
];
