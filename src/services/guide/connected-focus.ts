import { trimEnd } from "#shared/trim-end.ts";
import type { GuideProfile, GuideProfileUpdate, GuideQuestion } from "./profile-update.ts";

/** What the device keeps of a task may have 2000 characters. */
const GUIDE_WORK_FOCUS_BYTES = 2000;
const GUIDE_ACTIVITY_BYTES = 600;
const CONNECTED_FOCUS_ZH = "{activity}：";
const CONNECTED_FOCUS = "{activity}: ";
/** What may already stand at the beginning of a task. */
const CONNECTED_FOCUS_PREFIXES = [CONNECTED_FOCUS_ZH, CONNECTED_FOCUS];

type Around = {
  profile: GuideProfile;
  /** Services that the user has connected, the usual ones first. */
  connectors: readonly string[];
  language: string;
};

/** The one that the talk speaks of. */
export const firstTool = (connectors: readonly string[]): string | undefined => connectors[0];

const bytesOf = (text: string) => new TextEncoder().encode(text).length;

/** As much of a phrase as fits, in whole characters. */
function boundedGuidePhrase(phrase: string, most: number): string {
  let [fitting, bytes] = ["", 0];
  for (const character of phrase) {
    bytes += bytesOf(character);
    if (bytes > most) break;
    fitting += character;
  }
  return fitting;
}

const prefixOf = (pattern: string, activity: string) =>
  pattern.replace("{activity}", () => boundedGuidePhrase(activity, GUIDE_ACTIVITY_BYTES));

const ENDS = "。.!?！？";

/** A device may keep tasks whose activity still has its full stop. */
export function removeConnectedFocusPrefix(activity: string, task: string): string {
  const prefix = [activity, trimEnd(activity, ENDS)]
    .flatMap((one) => CONNECTED_FOCUS_PREFIXES.map((pattern) => prefixOf(pattern, one)))
    .find((one) => task.startsWith(one));
  return task.slice(prefix?.length ?? 0);
}

/** What the user is busy with, and what is done for them there first. */
export function connectedGuidePlan(activity: string, task: string, language: string): string {
  const prefix = prefixOf(language.startsWith("zh") ? CONNECTED_FOCUS_ZH : CONNECTED_FOCUS, trimEnd(activity, ENDS));
  const rest = removeConnectedFocusPrefix(activity, task);
  return prefix + boundedGuidePhrase(rest, GUIDE_WORK_FOCUS_BYTES - bytesOf(prefix));
}

/** The device has one field for a task. With a tool at hand it keeps there also what the task is about. */
export function withGuideConnectedFocus(
  update: GuideProfileUpdate,
  { profile, connectors, language }: Around,
): GuideProfileUpdate {
  const confirmed = profile.occupation.trim();
  const activity = update.occupation?.trim() || confirmed;
  const task = update.workFocus?.trim();
  if (!firstTool(connectors) || !activity || !task || update.skipped?.includes("occupation")) return update;
  const own = confirmed && confirmed !== activity ? removeConnectedFocusPrefix(confirmed, task) : task;
  const workFocus = connectedGuidePlan(activity, own, language);
  return workFocus === update.workFocus ? update : { ...update, workFocus };
}

/** The plan of a finished talk, as the device has it. Undefined without a tool, or when either was left open. */
export function planOf({ profile, connectors, language }: Around): string | undefined {
  const activity = profile.occupation.trim();
  const task = trimEnd(profile.workFocus.trim(), ENDS);
  return firstTool(connectors) && activity && task ? connectedGuidePlan(activity, task, language) : undefined;
}

const WITHOUT_SPACES = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/**
 * What is left to say at the end of a talk in which the user has declined something, for the device may still propose
 * just that. Empty when they have declined both, undefined when they have declined neither.
 */
export function factLeft(profile: GuideProfile, skipped: readonly GuideQuestion[] = []): string | undefined {
  const [activity, task] = (["occupation", "workFocus"] as const).map((one) =>
    skipped.includes(one) ? "" : profile[one].trim(),
  );
  if (activity && task) return undefined;
  const fact = activity || task || "";
  if (!fact || ENDS.includes(fact.slice(-1))) return fact;
  return fact + (WITHOUT_SPACES.test(fact) ? "。" : ".");
}
