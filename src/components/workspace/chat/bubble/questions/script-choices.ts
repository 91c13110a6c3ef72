import { isRecord, plainRecord, readJson } from "#shared/readers.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

/** The words that the device's scripts write. */
const QUESTION_KEYS = ["question", "问题"];
const CHOICES_KEY = "choices";
export const OPTION_KEY = "选项";

export type ScriptChoice = Record<string, unknown> & { [OPTION_KEY]: string };
export type ScriptChoices = { question: string; choices: ScriptChoice[] };

const isChoice = (value: unknown): value is ScriptChoice => isRecord(value) && typeof value[OPTION_KEY] === "string";

/** The choices that a script waits for. Its result is outside data: whatever is malformed is none. */
export function parseScriptChoices(source: unknown): ScriptChoices | undefined {
  const result = typeof source === "string" ? readJson(source, plainRecord) : plainRecord(source);
  const question = QUESTION_KEYS.map((key) => result?.[key]).find((text) => typeof text === "string" && text !== "");
  const list = result?.[CHOICES_KEY];
  if (typeof question !== "string" || !Array.isArray(list)) return undefined;
  const choices = list.filter(isChoice);
  return choices.length > 0 ? { question, choices } : undefined;
}

/** Devices put what a tool has said into one field or another. */
export function scriptChoicesOf({ activities = [] }: Message): ScriptChoices | undefined {
  const last = activities.findLast((row) => row.kind === "tool");
  if (last?.kind !== "tool") return undefined;
  const { output, detail, displayResult } = last.tool;
  return parseScriptChoices(output) ?? parseScriptChoices(detail) ?? parseScriptChoices(displayResult?.summary);
}

/** History keeps a script's question for ever; only the last one that nobody has answered is still open. */
export function isLatestUnansweredChoiceSource(messages: readonly Message[] | undefined, messageId: string): boolean {
  const at = messages?.findIndex(({ id }) => id === messageId) ?? -1;
  if (!messages || at < 0 || messages[at]?.role === "user") return false;
  return messages
    .slice(at + 1)
    .every(({ role, userStatus }) => role === "user" && (userStatus === "failed" || userStatus === "sending"));
}
