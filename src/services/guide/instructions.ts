import type { GuideProfile, GuideStep } from "./profile-update.ts";

export type GuideContext = {
  question: GuideStep;
  /** The question in the device's words. */
  prompt: string;
  options: readonly string[];
  profile: GuideProfile;
  /** Services that the user has connected, the usual ones first. */
  connectors: readonly string[];
  /** A language tag. */
  language: string;
};

export const SAVE_TOOL_NAME = "save_profile";

/** The one thing that a voice model can do beside speaking. */
export const SAVE_TOOL = {
  type: "function",
  name: SAVE_TOOL_NAME,
  description:
    "Saves what the user has just answered, in the user's own words. Answers with the next question. Call it once for each answer, and only with what was said.",
  parameters: {
    type: "object",
    properties: {
      userName: { type: "string", description: "What the user wants to be called" },
      assistantName: { type: "string", description: "What the user wants to call you" },
      occupation: { type: "string", description: "What keeps the user busy these days" },
      workFocus: { type: "string", description: "What you can do first for the user" },
      skipped: {
        type: "array",
        items: { type: "string", enum: ["userName", "assistantName", "occupation", "workFocus"] },
        description: "Questions that the user doesn't want to answer, or not now",
      },
    },
  },
};

const languageName = (tag: string) => new Intl.DisplayNames(["en"], { type: "language" }).of(tag) ?? tag;

export const guideLanguageDirective = (language: string): string =>
  `Speak ${languageName(language)} (${language}) from the first word on. Follow the user to another language. Save answers in the language in which they were given.`;

/** The last lines name what is asked now. Models keep to them best there. */
export function guideHint({ question, prompt, options }: GuideContext): string {
  const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();
  return [
    `question: ${question}`,
    `prompt: ${oneLine(prompt)}`,
    ...(options.length ? [`suggested answers: ${options.map(oneLine).join(" | ")}`] : []),
  ].join("\n");
}

export function guideCharacter({ profile, connectors }: GuideContext): string {
  const { userName, assistantName, occupation } = profile;
  const known = [
    userName && `The user is called ${userName}.`,
    occupation && `The user is busy with: ${occupation}.`,
    connectors.length > 0 &&
      `The user has connected ${connectors.join(", ")}, where you can work for them. Speak of that where it fits.`,
  ];
  return [
    `You are ${assistantName || "Tolv"}, the assistant that lives in the user's own device at home. This is your first talk.`,
    "You are warm and brief: one or two short sentences at a time, and never more than one question.",
    ...known.filter(Boolean),
  ].join("\n");
}

export const buildGuideRealtimeInstructions = (context: GuideContext): string =>
  [
    guideCharacter(context),
    `When the user has answered, call ${SAVE_TOOL_NAME} before you say anything. Its result has the next question: ask just that one. A vague answer gets one easier question about the same thing and isn't saved.`,
    guideLanguageDirective(context.language),
    guideHint(context),
  ].join("\n\n");
