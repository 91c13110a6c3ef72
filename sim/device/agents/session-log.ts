import { isRecord, readJson, plainRecord } from "#shared/readers.ts";

/** One thing that was said in a session of a coding agent. */
export type Said = { who: "user" | "assistant"; text: string; at: number };

/** The texts of a message, whichever of the usual forms it has. */
function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  return parts.flatMap(({ text }) => (typeof text === "string" ? [text] : [])).join("\n");
}

/** What a line of a session says; most lines are about tools, settings and figures. */
function saidIn(line: string): Said | undefined {
  const entry = readJson(line, plainRecord);
  const payload = plainRecord(entry?.["payload"]);
  const message = plainRecord(entry?.["message"]);
  const said = message ?? (entry?.["type"] === "response_item" ? payload : undefined);
  const text = textOf(said?.["content"] ?? said?.["text"]).trim();
  const role = said?.["role"] ?? entry?.["type"];
  if (!entry || !text || role === "system" || role === "developer") return undefined;
  const at = Date.parse(String(entry["timestamp"]));
  return { who: role === "user" ? "user" : "assistant", text, at: Number.isNaN(at) ? 0 : at };
}

/** What was said in a session, from the file that its agent has written. */
export const sessionLog = (file: string): Said[] => file.split("\n").flatMap((line) => saidIn(line) ?? []);
