/**
 * What a sub-agent said and did, one line for each: who it is from, a colon, the text. A text's own line breaks are
 * written as "\n". The last line tells how the task ended.
 */
export type LogRole = "assistant" | "tool" | "final";

const LINE = /^(?:\[[^\]]*\]\s*)?(assistant|tool|final):\s?(.*)$/s;

export const logLine = (role: LogRole, text: string): string =>
  `${role}: ${text.replaceAll("\\", "\\\\").replaceAll("\n", "\\n")}\n`;

/** A line of the log; undefined for what is meant for other readers. */
export function readLogLine(line: string): { role: LogRole; text: string } | undefined {
  const [, role, text = ""] = LINE.exec(line) ?? [];
  if (!role) return undefined;
  return { role: role as LogRole, text: text.replace(/\\([\\n])/g, (_all, sign) => (sign === "n" ? "\n" : "\\")) };
}
