import { isOneOf, isRecord, readJson } from "#shared/readers.ts";

/** What the assistant wants to know, in the order in which it asks. */
export const GUIDE_QUESTIONS = ["userName", "assistantName", "occupation", "workFocus"] as const;
export type GuideQuestion = (typeof GUIDE_QUESTIONS)[number];
export type GuideStep = GuideQuestion | "done";
export type GuideProfile = Readonly<Record<GuideQuestion, string>>;

/** What an answer changes of what is known about the user. */
export type GuideProfileUpdate = Partial<Record<GuideQuestion, string>> & {
  /** Questions that the user doesn't want to answer, or not now. */
  skipped?: GuideQuestion[];
};

export const questionsIn = (given: unknown): GuideQuestion[] =>
  (Array.isArray(given) ? (given as unknown[]) : []).filter((one) => isOneOf(GUIDE_QUESTIONS, one));

export const answersIn = (given: Record<string, unknown>): Partial<Record<GuideQuestion, string>> =>
  Object.fromEntries(
    GUIDE_QUESTIONS.flatMap((question) => {
      const value = given[question];
      return typeof value === "string" && value.trim() ? [[question, value]] : [];
    }),
  );

/** What a voice model wants to have saved; null for anything else. */
export function parseUpdate(raw: string): GuideProfileUpdate | null {
  const given = readJson(raw, (value) => (isRecord(value) ? value : undefined));
  if (!given) return null;
  return { ...answersIn(given), ...(Array.isArray(given["skipped"]) && { skipped: questionsIn(given["skipped"]) }) };
}

/** The task has a turn of its own: what a model makes of it before was never said. */
export function guideUpdateForQuestion(update: GuideProfileUpdate, question: GuideStep): GuideProfileUpdate {
  const isTouched = update.workFocus !== undefined || update.skipped?.includes("workFocus");
  if (question === "workFocus" || question === "done" || !isTouched) return update;
  const { workFocus: _, skipped = [], ...rest } = update;
  const left = skipped.filter((one) => one !== "workFocus");
  return { ...rest, ...(left.length > 0 && { skipped: left }) };
}

/**
 * Who doesn't say what they are busy with is asked no more: there is nothing from which a task could follow, unless they
 * have connected a tool.
 */
export function withGuideActivitySkip(
  update: GuideProfileUpdate,
  { occupation, workFocus }: GuideProfile,
  hasTool: boolean,
): GuideProfileUpdate {
  const { skipped = [] } = update;
  const isKnown = [occupation, workFocus, update.occupation, update.workFocus].some((one) => one?.trim());
  if (!skipped.includes("occupation") || skipped.includes("workFocus") || isKnown || hasTool) return update;
  return { ...update, skipped: [...skipped, "workFocus"] };
}

export const isEmptyUpdate = (update: GuideProfileUpdate): boolean =>
  !update.skipped?.length && GUIDE_QUESTIONS.every((question) => !update[question]?.trim());
