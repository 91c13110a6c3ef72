import { isOneOf, isRecord } from "#shared/readers.ts";
import {
  GUIDE_QUESTIONS,
  type GuideProfile,
  type GuideQuestion,
  type GuideStep,
} from "#src/services/guide/profile-update.ts";
import type { OnboardingTurn } from "#src/services/local-server/index.ts";

export type { GuideQuestion, GuideStep };

/** What the assistant says, and what it waits for. */
export type GuideReply = {
  step: GuideStep;
  prompt: string;
  /** Answers that need no typing. */
  options: readonly string[];
  profile: GuideProfile;
  /** The device leads the whole conversation. Older ones leave the names to the client. */
  isLed: boolean;
  /** The device takes the talk for finished. */
  isCompleted: boolean;
};

const MOST_OPTIONS = 4;
const LONGEST_OPTION = 40;
const LONGEST_PROMPT = 4000;
const LONGEST: Record<GuideQuestion, number> = {
  userName: 24,
  assistantName: 24,
  occupation: 2000,
  workFocus: 2000,
};

export const optionsIn = (given: unknown): string[] =>
  (Array.isArray(given) ? (given as unknown[]) : [])
    .filter((one): one is string => typeof one === "string" && one.trim() !== "" && one.length <= LONGEST_OPTION)
    .slice(0, MOST_OPTIONS);

/** Undefined for a device that doesn't lead the conversation itself. Fails when it contradicts itself. */
export function readLedReply(turn: OnboardingTurn): GuideReply | undefined {
  const { conversation } = turn;
  if (conversation === undefined || conversation === null) return undefined;
  if (!isRecord(conversation)) throw new Error("invalid onboarding conversation snapshot");
  const { question, profile: given, prompt, deferred } = conversation;
  const step = question === "done" || isOneOf(GUIDE_QUESTIONS, question) ? question : undefined;
  const isPrompt = typeof prompt === "string" && prompt.trim() !== "" && prompt.length <= LONGEST_PROMPT;
  if (!step || !isRecord(given) || !isPrompt || !Array.isArray(deferred))
    throw new Error("invalid onboarding conversation snapshot");
  const profile = Object.fromEntries(
    GUIDE_QUESTIONS.map((field) => {
      const value = given[field];
      if (typeof value !== "string" || Array.from(value).length > LONGEST[field])
        throw new Error("invalid onboarding profile field");
      return [field, value.trim()];
    }),
  ) as GuideProfile;
  const position = step === "done" ? GUIDE_QUESTIONS.length : GUIDE_QUESTIONS.indexOf(step);
  for (const [at, field] of GUIDE_QUESTIONS.entries()) {
    const isPutOff = deferred.includes(field);
    if (at < position && profile[field] === "" && !isPutOff)
      throw new Error("onboarding skipped an unresolved question");
    if (isPutOff && (at >= position || profile[field] !== "")) throw new Error("invalid deferred onboarding field");
  }
  const isCompleted = turn["completed"] === true;
  const options = optionsIn(conversation["options"]);
  return { step, prompt: prompt.trim(), options, profile, isLed: true, isCompleted };
}
