import { plainAnswer } from "#shared/plain-answer.ts";
import { givenName, introducedName } from "#shared/said-name.ts";

type Message = { role: string; content: string };

/** What a model makes of an answer, by a few rules. The question is the last one that the system message names. */
export function typedAnswer(messages: readonly Message[]): Record<string, unknown> {
  const system = messages.find(({ role }) => role === "system")?.content ?? "";
  const question = [...system.matchAll(/^question: (\w+)/gm)].at(-1)?.[1] ?? "occupation";
  const answer = (messages.findLast(({ role }) => role === "user")?.content ?? "").trim();
  const nothing = { profile: {}, skipped: [], ack: "", next: "", reply: "", follow_up: "" };
  const plain = plainAnswer(answer);
  if (plain === "refused") return { ...nothing, skipped: [question], intent: "refused" };
  if (plain === "vague") return { ...nothing, intent: "vague" };
  const userName = question === "assistantName" ? undefined : introducedName(answer, question === "userName");
  const assistantName = givenName(answer);
  const names = { ...(userName && { userName }), ...(assistantName && { assistantName }) };
  const profile = userName || assistantName ? names : { [question]: answer };
  return { ...nothing, profile, intent: "answered" };
}
