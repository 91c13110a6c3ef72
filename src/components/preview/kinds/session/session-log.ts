import { isRecord } from "#shared/readers.ts";

export type SessionMessage = { role: string; timestamp: string; text: string };
export type SessionField = "id" | "timestamp" | "cwd" | "version" | "source" | "originator" | "provider";
export type SessionData = {
  metadata: readonly (readonly [SessionField, string])[];
  instructions: string;
  messages: readonly SessionMessage[];
};

/** Longer documents would stop the page while they are parsed at once. */
export const MAX_WHOLE_CHARS = 2 * 1024 * 1024;

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

const SHOWN_PARTS: ReadonlySet<unknown> = new Set(["input_text", "output_text", "text"]);

function messageText(content: unknown): string {
  if (!Array.isArray(content)) return textOf(content);
  return content
    .flatMap((part) => (isRecord(part) && SHOWN_PARTS.has(part["type"]) ? textOf(part["text"]) || [] : []))
    .join("\n\n");
}

/** Some agents describe the session with each turn, and note many other things between them and before the first. */
const TURNS: ReadonlySet<unknown> = new Set(["user", "assistant"]);
const isNote = (value: unknown) => isRecord(value) && textOf(value["type"]) !== "" && value["payload"] === undefined;
const MOST_NOTES = 1000;

/** The description of the session, with which its log begins. */
function sessionHead(value: unknown): Pick<SessionData, "metadata" | "instructions"> | undefined {
  if (isRecord(value) && TURNS.has(value["type"]) && textOf(value["sessionId"])) {
    const rows: [SessionField, string][] = [
      ["id", textOf(value["sessionId"])],
      ["timestamp", textOf(value["timestamp"])],
      ["cwd", textOf(value["cwd"])],
      ["version", textOf(value["version"])],
    ];
    return { metadata: rows.filter(([, text]) => text), instructions: "" };
  }
  if (!isRecord(value) || value["type"] !== "session_meta" || !isRecord(value["payload"])) return undefined;
  const payload = value["payload"];
  const id = textOf(payload["session_id"]) || textOf(payload["id"]);
  if (!id) return undefined;
  const rows: [SessionField, string][] = [
    ["id", id],
    ["timestamp", textOf(payload["timestamp"]) || textOf(value["timestamp"])],
    ["cwd", textOf(payload["cwd"])],
    ["version", textOf(payload["cli_version"])],
    ["source", textOf(payload["source"])],
    ["originator", textOf(payload["originator"])],
    ["provider", textOf(payload["model_provider"])],
  ];
  const given = payload["base_instructions"];
  return {
    metadata: rows.filter(([, text]) => text),
    instructions: textOf(given) || (isRecord(given) ? textOf(given["text"]) : ""),
  };
}

function messageOf(value: unknown): SessionMessage | undefined {
  if (isRecord(value) && TURNS.has(value["type"]) && isRecord(value["message"])) {
    const text = value["isMeta"] === true ? "" : messageText(value["message"]["content"]);
    return text ? { role: textOf(value["type"]), timestamp: textOf(value["timestamp"]), text } : undefined;
  }
  if (!isRecord(value) || value["type"] !== "response_item" || !isRecord(value["payload"])) return undefined;
  const { type, role, content } = value["payload"];
  const text = type === "message" ? messageText(content) : "";
  return text ? { role: textOf(role), timestamp: textOf(value["timestamp"]), text } : undefined;
}

/** How far a log with one record in each line has been read. */
export type SessionLines = SessionData & {
  status: "pending" | "session" | "rejected";
  /** Records before the session's description. */
  notes: number;
  /** The pieces of a line that isn't finished. */
  open: readonly string[];
};

export const SESSION_LINES_START: SessionLines = {
  status: "pending",
  notes: 0,
  metadata: [],
  instructions: "",
  messages: [],
  open: [],
};
export const SESSION_LINES_REJECTED: SessionLines = { ...SESSION_LINES_START, status: "rejected" };

function parsed(line: string): { value: unknown } | undefined {
  try {
    return { value: JSON.parse(line) };
  } catch {
    return undefined;
  }
}

/** Reads the next part of a log. One line that is no record makes the file a plain text. */
export function appendSessionLines(state: SessionLines, part: string, final: boolean): SessionLines {
  if (state.status === "rejected") return state;
  const added: SessionMessage[] = [];
  let { status, notes, metadata, instructions } = state;
  const take = (text: string): boolean => {
    const line = text.trim();
    if (!line) return true;
    const record = parsed(line);
    if (!record) return false;
    if (status === "pending") {
      const head = sessionHead(record.value);
      if (!head) return isNote(record.value) && ++notes <= MOST_NOTES;
      ({ metadata, instructions } = head);
      status = "session";
    }
    const message = messageOf(record.value);
    if (message) added.push(message);
    return true;
  };

  let open = state.open;
  let at = 0;
  for (let end = part.indexOf("\n"); end >= 0; end = part.indexOf("\n", at)) {
    const line = part.slice(at, end);
    if (!take(open.length ? [...open, line].join("") : line)) return SESSION_LINES_REJECTED;
    open = [];
    at = end + 1;
  }
  const rest = part.slice(at);
  if (final) {
    if (!take([...open, rest].join("")) || status === "pending") return SESSION_LINES_REJECTED;
    open = [];
  } else if (rest) open = [...open, rest];
  const messages = added.length ? [...state.messages, ...added] : state.messages;
  return { status, notes, metadata, instructions, messages, open };
}

export const sessionLinesData = ({ status, metadata, instructions, messages }: SessionLines): SessionData | undefined =>
  status === "session" ? { metadata, instructions, messages } : undefined;

export const isJsonLinesFile = (filename: string): boolean => /\.(?:jsonl|ndjson)$/i.test(filename);

/** The session in a whole text, if it is the log of one. */
export function parseSessionPreview(filename: string, raw: string, complete = true): SessionData | undefined {
  if (isJsonLinesFile(filename)) return sessionLinesData(appendSessionLines(SESSION_LINES_START, raw, complete));
  if (!/\.json$/i.test(filename) || !complete || raw.length > MAX_WHOLE_CHARS) return undefined;
  const document = parsed(raw.trim());
  if (!document) return undefined;
  const records: unknown[] = Array.isArray(document.value) ? document.value : [document.value];
  const first = records.findIndex((one) => !isNote(one) || sessionHead(one));
  const head = sessionHead(records[first]);
  return head && { ...head, messages: records.flatMap((record) => messageOf(record) ?? []) };
}
