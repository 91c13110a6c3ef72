import { formatInZone } from "./zone-text.ts";

export type Outcome = {
  /** What the agent has said, with its own last line about the outcome. */
  response: string;
  status?: "completed" | "silent" | "script failed" | "BLOCKED";
  /** The runtime's words for why the run came to nothing. */
  error?: string;
  deliveryError?: string;
};

/** The document that each run leaves. */
export function runDocument(name: string, prompt: string, at: number, timezone: string, outcome: Outcome): string {
  const { response, status, error, deliveryError } = outcome;
  return [
    `# Cron Job: ${name}${error && !status ? " (FAILED)" : ""}`,
    "",
    `**Run Time:** ${formatInZone(at, timezone)}`,
    ...(status ? [`**Status:** ${status}`] : []),
    ...(status && error ? ["", error] : []),
    "",
    "## Prompt",
    "",
    prompt,
    ...(response || !error ? ["", "## Response", "", response || "(empty)"] : []),
    ...(error && !status ? ["", "## Error", "", "```", error, "```"] : []),
    ...(deliveryError ? ["", "## Delivery Error", "", "```", deliveryError, "```"] : []),
    "",
  ].join("\n");
}

/** "2026-12-08_07-00-12.md" */
export const documentName = (at: number, timezone: string): string =>
  `${formatInZone(at, timezone).replace(" ", "_").replaceAll(":", "-")}.md`;
