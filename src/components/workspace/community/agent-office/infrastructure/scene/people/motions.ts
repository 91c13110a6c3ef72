import { CLIP_METRES_PER_SECOND } from "../../../domain/dimensions.ts";
import type { OfficeAgentState } from "../../../domain/office-agent.ts";

/** Which clip shows what a figure does. Who works shows by its hands how the turn stands. */
const atDesk: Readonly<Record<OfficeAgentState, string>> = {
  idle: "Sitting Idle",
  thinking: "Desk Thinking",
  tool: "Desk Fast Keys",
  replying: "Desk Typing",
  clarify: "Desk Question",
  done: "Desk Cheer",
  error: "Desk Slump",
};
const activities: Readonly<Record<string, readonly string[]>> = {
  gaming: ["Gaming"],
  billiards: ["Billiards Shot"],
  basketball: ["Basketball Dribble"],
  dining: ["Eating Rice"],
  guitar: ["Guitar Strum"],
  meeting: ["Meeting Listening"],
  lounge: ["Lounging"],
  coffee: ["Coffee Sip"],
  phone: ["Phone Chat"],
  treadmill: ["Treadmill Jog"],
  workout: ["Squats", "Star Jumps", "Stretching", "Push Ups"],
  barbell: ["Barbell Lift"],
  smoke: ["Smoking Break"],
  restroom: ["Restroom Rest"],
  delivery: ["Parcel Receive"],
  "window-gazing": ["Window Gaze"],
  "pet-cat": ["Cat Petting"],
  whiteboard: ["Whiteboard Notes"],
  "night-snack": ["Snack Bite"],
};
/** What a figure can do with these clips. */
export const supportedActions = (
  actions: readonly { id: string; animationId: string }[],
  clips: ReadonlySet<string>,
): string[] =>
  actions.flatMap(({ id, animationId }) => {
    const needed = animationId === "desk" ? Object.values(atDesk) : (activities[animationId] ?? [STANDING_CLIP]);
    return needed.every((clip) => clips.has(clip)) ? [id] : [];
  });

export const WALKING_CLIP = "Walking";
export const MOVING_CLIPS: ReadonlySet<string> = new Set([WALKING_CLIP, "Running"]);
export const STANDING_CLIP = "Standing";
/** Seconds until somebody who has several things to show goes on to the next. */
const TURN_SECONDS = 12;

export interface MotionOf {
  activity: string;
  state: OfficeAgentState;
  isWalking: boolean;
  isThere: boolean;
  seconds: number;
  /** From 0 to 1, its own for each figure, so that they don't all do the same at once. */
  phase: number;
  /** It is its turn in a meeting. */
  isSpeaking?: boolean;
  isRunning?: boolean;
}
export function clipFor({
  activity,
  state,
  isWalking,
  isThere,
  seconds,
  phase,
  isSpeaking,
  isRunning,
}: MotionOf): string {
  if (isWalking) return isRunning ? "Running" : WALKING_CLIP;
  if (!isThere) return STANDING_CLIP;
  if (activity === "desk") return atDesk[state];
  if (activity === "meeting" && isSpeaking) return "Meeting Speaking";
  const clips = Object.hasOwn(activities, activity) ? activities[activity]! : [STANDING_CLIP];
  return clips[Math.floor(seconds / TURN_SECONDS + phase * clips.length) % clips.length]!;
}

/** Who turns on the spot still steps. */
const LEAST_RATE = 0.45;
/** How fast the clip of somebody on the way plays, so that feet stay where they are set down. */
export function walkingRate(
  clip: string,
  { pace = 0, isBackwards = false }: { pace?: number | undefined; isBackwards?: boolean | undefined },
): number | undefined {
  if (clip !== "Walking" && clip !== "Running") return undefined;
  return Math.max(LEAST_RATE, pace / CLIP_METRES_PER_SECOND[clip]) * (isBackwards ? -1 : 1);
}

/** Where a gesture that begins and ends at rest is at its height. Others tell what they are at any moment. */
const heights: Readonly<Record<string, number>> = {
  "Desk Question": 0.5,
  "Desk Cheer": 0.5,
  "Smoking Break": 0.29,
  "Barbell Lift": 0.53,
  "Star Jumps": 0.5,
  Squats: 0.5,
  Stretching: 0.25,
};
/** The moment of a clip that says most about it, for those who want no motion. */
export const tellingMoment = (clip: string): number | undefined =>
  Object.hasOwn(heights, clip) ? heights[clip] : undefined;
