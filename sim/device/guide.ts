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
import type { Reply } from "../http/serve.ts";
import { agentHomesOf } from "./agents/agent-homes.ts";
import { type Device, keptFor } from "./device.ts";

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

  /** Goes on where it was, or begins. */
  open(language: string): GuideSession {
    this.session ??= {
      id: randomUUID(),
      language,
      profile: { userName: "", assistantName: "", occupation: "", workFocus: "" },
      deferred: [],
      completed: !this.isNew,
      context: {},
    };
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

const INTRODUCTION = /^(?:(?:你可以|请)?叫我|我[是叫]|(?:you can )?call me |i['’]?a?m )\s*/i;
const nameIn = (answer: string) =>
  answer
    .trim()
    .replace(INTRODUCTION, "")
    .replace(/[。！!，,.\s]+$/, "");
const canBeName = (name: string) => name !== "" && Array.from(name).length <= LONGEST_NAME && !/[<>@]/.test(name);

/** Takes what was said. False for a name that can't be one; then nothing has changed. */
export function learn(known: GuideSession, given: Record<string, unknown>, skipped: readonly unknown[] = []): boolean {
  const next = { ...known.profile };
  for (const question of QUESTIONS) {
    const value = given[question];
    if (typeof value !== "string" || !value.trim()) continue;
    const isName = question === "userName" || question === "assistantName";
    const said = isName ? nameIn(value) : value.trim().slice(0, LONGEST_ANSWER);
    if (isName && !canBeName(said)) return false;
    next[question] = said;
  }
  known.profile = next;
  const putOff = skipped.filter((one): one is Question => isOneOf(QUESTIONS, one));
  known.deferred = [...new Set([...known.deferred, ...putOff])].filter((one) => next[one] === "");
  return true;
}

const RATHER_NOT =
  /^(?:no|nothing|skip|later|rather not|i['’]d rather not.*|not now|以后再说|先不说|跳过|不想说)[.。!！]?$/i;

/** An answer in somebody's own words. What can't be used leaves the question open. */
export function hear(known: GuideSession, answer: string): void {
  const question = questionOf(known);
  if (question === "done") return;
  if (RATHER_NOT.test(answer.trim())) learn(known, {}, [question]);
  else learn(known, { [question]: answer });
}

type Line = { prompt: string; options?: string[] };
const lines: Record<"en" | "zh", (profile: GuideSession["profile"]) => Record<Question | "done", Line>> = {
  en: ({ userName, occupation }) => ({
    userName: { prompt: "What shall I call you?", options: ["I’d rather not say"] },
    assistantName: { prompt: "And what would you like to call me?", options: ["Tolv"] },
    occupation: {
      prompt: "What keeps you busy these days?",
      options: ["The family", "A lot of work", "Learning something new"],
    },
    workFocus: {
      prompt: `${occupation ? "I see.\n" : ""}What can I take off your hands first?`,
      options: ["Plan the dinners", "Sort the letters", "Keep track of dates"],
    },
    done: { prompt: `Thank you${userName && `, ${userName}`}.\nI know enough to begin.` },
  }),
  zh: ({ userName, occupation }) => ({
    userName: { prompt: "我该怎么称呼你？", options: ["先不说"] },
    assistantName: { prompt: "你想怎么叫我？", options: ["Tolv"] },
    occupation: { prompt: "最近你主要在忙什么？", options: ["照顾家里", "工作很忙", "在学新东西"] },
    workFocus: {
      prompt: `${occupation ? "明白了。\n" : ""}我先帮你做哪件事？`,
      options: ["安排晚餐", "整理信件", "记住日程"],
    },
    done: { prompt: `谢谢你${userName && `，${userName}`}。\n我们可以开始了。` },
  }),
};

/** As it is told to clients of this kind of device. */
export function guideView(device: Device, known: GuideSession): Record<string, unknown> {
  const question = questionOf(known);
  const { profile, deferred, language } = known;
  const { prompt, options = [] } = lines[language.startsWith("zh") ? "zh" : "en"](profile)[question];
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
    ...(!isOld && { conversation: { question, profile, prompt, deferred, options } }),
  };
}

/** What was said stands from then on among what the agent knows about its user. */
export function rememberOwner(device: Device, { profile, language }: GuideSession): void {
  const titles = language.startsWith("zh")
    ? { userName: "称呼", occupation: "最近在忙", workFocus: "先帮忙做" }
    : { userName: "Goes by", occupation: "Busy with", workFocus: "Wants help with first" };
  for (const field of ["userName", "occupation", "workFocus"] as const)
    if (profile[field]) agentHomesOf(device).learn("main", { title: titles[field], body: profile[field] }, "user");
}

/** What the assistant says by itself, once it knows whom it works for. */
export function guideGreeting(device: Device, context: unknown): string | undefined {
  const [entry]: unknown[] = Array.isArray(context) ? context : [];
  const ref = isRecord(entry) && entry["kind"] === "guide_ai" ? plainRecord(entry["ref"]) : undefined;
  const known = guideOf(device).session;
  if (!known || ref?.["onboarding_session_id"] !== known.id) return undefined;
  const { userName, occupation, workFocus } = known.profile;
  if (known.language.startsWith("zh"))
    return [
      `你好${userName && `，${userName}`}。`,
      occupation && `我记住了，你最近在忙：${occupation}。`,
      workFocus ? `我们先来做这件事：${workFocus}。从哪里开始？` : "有什么事尽管告诉我。",
    ].join("");
  return [
    `Hello${userName && ` ${userName}`}.`,
    occupation && `I’ll keep in mind what you’re busy with: ${occupation}.`,
    workFocus ? `Let’s take this first: ${workFocus}. Where shall I begin?` : "Tell me whenever something needs doing.",
  ]
    .filter(Boolean)
    .join(" ");
}
