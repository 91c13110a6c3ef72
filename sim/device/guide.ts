import { trimEnd } from "#shared/trim-end.ts";
import { randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import {
  flag,
  isOneOf,
  isRecord,
  list,
  oneOf,
  optional,
  plainRecord,
  type ReadBy,
  record,
  text,
} from "#shared/readers.ts";
import { plainAnswer } from "#shared/plain-answer.ts";
import { withoutIntroduction } from "#shared/said-name.ts";
import type { Reply } from "../http/serve.ts";
import { agentHomesOf } from "./agents/agent-homes.ts";
import { type Device, keptFor } from "./device.ts";
import { guideWords } from "./guide-lines.ts";

const QUESTIONS = ["userName", "assistantName", "occupation", "workFocus"] as const;
type Question = (typeof QUESTIONS)[number];
const LONGEST_NAME = 24;
const LONGEST_ANSWER = 2000;

const session = record({
  id: text(100),
  language: text(40),
  profile: record({
    userName: text(100),
    assistantName: text(100),
    occupation: text(LONGEST_ANSWER),
    workFocus: text(LONGEST_ANSWER),
  }),
  deferred: list(oneOf(...QUESTIONS)),
  completed: flag,
  /** What an older client or device keeps beside it. */
  context: plainRecord,
});
export type GuideSession = ReadBy<typeof session>;
const traceAnswer = oneOf("enabled", "skipped");
export const guideMemory = record({ isNew: flag, session: optional(session), trace: optional(traceAnswer) });

/** "talks": it leads the conversation itself. "by turns": the same, but it takes one answer at a time. "none": no guide. */
export type GuideTrait = "talks" | "by turns" | "asks two" | "none";

/** What a device knows of its first talk with its owner. */
class Guide {
  trait: GuideTrait = "talks";
  /** Its owner has never talked with it. */
  isNew = false;
  session: GuideSession | undefined;
  /** Whether its owner wants their days kept here. Whoever has it for long was asked then. */
  trace: ReadBy<typeof traceAnswer> | undefined;
  /** Answers by the key of their request, so that one that is repeated changes nothing. */
  readonly answered = new BoundedMap<string, Reply>(100);

  /** Goes on where it was, or begins: with what its client knows, if it has lost the talk. */
  open(
    language: string,
    resumed?: { answers: Record<string, unknown>; context: GuideSession["context"] },
  ): GuideSession {
    const isLost = this.session === undefined && resumed !== undefined;
    this.session ??= {
      id: randomUUID(),
      language,
      profile: { userName: "", assistantName: "", occupation: "", workFocus: "" },
      deferred: [],
      completed: !this.isNew,
      context: resumed?.context ?? {},
    };
    if (isLost) learn(this.session, resumed.answers);
    this.session.language = language;
    return this.session;
  }

  remember(): ReadBy<typeof guideMemory> {
    const { isNew, session: known, trace } = this;
    return { isNew, ...(known && { session: known }), ...(trace && { trace }) };
  }
}
export const guideOf = keptFor(() => new Guide());

/** The first question that is neither answered nor put off. */
export const questionOf = ({ profile: known, deferred, completed }: GuideSession): Question | "done" =>
  completed ? "done" : (QUESTIONS.find((one) => known[one] === "" && !deferred.includes(one)) ?? "done");

const canBeName = (name: string) => name !== "" && Array.from(name).length <= LONGEST_NAME && !/[<>@]/.test(name);

/** Takes what was said. False for a name that can't be one; then nothing has changed. */
export function learn(known: GuideSession, given: Record<string, unknown>, skipped: readonly unknown[] = []): boolean {
  const next = { ...known.profile };
  for (const question of QUESTIONS) {
    const value = given[question];
    if (typeof value !== "string" || !value.trim()) continue;
    const isName = question === "userName" || question === "assistantName";
    const said = isName ? withoutIntroduction(value) : value.trim().slice(0, LONGEST_ANSWER);
    if (isName && !canBeName(said)) return false;
    next[question] = said;
  }
  known.profile = next;
  const putOff = skipped.filter((one): one is Question => isOneOf(QUESTIONS, one));
  known.deferred = [...new Set([...known.deferred, ...putOff])].filter((one) => next[one] === "");
  return true;
}

/** The answer that is offered for it says so in every language. */
const isRatherNot = (answer: string, language: string): boolean =>
  plainAnswer(answer) === "refused" || guideWords(language).userName.options?.[0] === answer;

/**
 * An answer in somebody's own words. What can't be used leaves the question open. Two windows may show different
 * questions, so an answer counts where it was given.
 */
export function hear(known: GuideSession, answer: string, step?: string): void {
  const next = questionOf(known);
  const asked = isOneOf(QUESTIONS, step) ? step : next;
  const isPast = asked !== "done" && (next === "done" || QUESTIONS.indexOf(asked) < QUESTIONS.indexOf(next));
  const question = isPast ? asked : next;
  if (known.completed || question === "done") return;
  if (isRatherNot(answer.trim(), known.language)) learn(known, {}, [question]);
  else learn(known, { [question]: answer });
}

/** As it is told to clients of this kind of device. */
export function guideView(device: Device, known: GuideSession): Record<string, unknown> {
  const question = questionOf(known);
  const { profile, deferred, language } = known;
  const words = guideWords(language);
  const { prompt: line, options = [] } =
    question === "done" ? { prompt: words.done(profile.userName) } : words[question];
  const prompt = question === "workFocus" && profile.occupation ? `${words.understood}\n${line}` : line;
  const isOld = guideOf(device).trait === "asks two";
  return {
    session_id: known.id,
    step: question === "done" || question === "workFocus" ? question : "occupation",
    completed: known.completed,
    display: prompt,
    options,
    extracted: { occupation: profile.occupation, workFocus: profile.workFocus },
    context: known.context,
    skipped_steps: deferred,
    supports_guided_answers: true,
    conversation: isOld ? null : { question, profile, prompt, deferred, options },
  };
}

/** What was said stands from then on among what the agent knows about its user. */
export function rememberOwner(device: Device, { profile, language }: GuideSession): void {
  const { titles } = guideWords(language);
  for (const field of ["userName", "occupation", "workFocus"] as const)
    if (profile[field]) agentHomesOf(device).learn("main", { title: titles[field], body: profile[field] }, "user");
}

const LONGEST_REPEATED = 120;
/** What was asked back, or told at length, is in the notes; nobody wants to hear it again word by word. */
const repeatable = (said: string) =>
  said.length <= LONGEST_REPEATED && !/[?？]\P{L}*$/u.test(said) ? trimEnd(said.trim(), "。.!！") : "";

/** A task was promised a moment ago, so at least its beginning is repeated, without what it is about. */
function promised({ occupation, workFocus }: GuideSession["profile"]): string {
  const about = trimEnd(occupation.trim(), "。.!?！？");
  const task =
    about && workFocus.startsWith(about)
      ? workFocus.slice(about.length).replace(/^[。.!?！？]?[:：]\s*/, "")
      : workFocus;
  return repeatable(task) || task.slice(0, LONGEST_REPEATED).replace(/(?:\s+\S*|[?？]\P{L}*)$/u, "");
}

/** What the assistant says by itself, once it knows whom it works for. */
export function guideGreeting(device: Device, context: unknown): string | undefined {
  const [entry]: unknown[] = Array.isArray(context) ? context : [];
  const ref = isRecord(entry) && entry["kind"] === "guide_ai" ? plainRecord(entry["ref"]) : undefined;
  const known = guideOf(device).session;
  if (!known || ref?.["onboarding_session_id"] !== known.id) return undefined;
  const { userName, occupation } = known.profile;
  return guideWords(known.language).greeting({
    userName,
    occupation: repeatable(occupation),
    workFocus: promised(known.profile),
  });
}
