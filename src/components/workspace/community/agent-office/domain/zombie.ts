/** The night's visitor: it crosses the street, pauses out of sight and comes back the other way. Times are seconds. */
export interface OfficeZombieEventSpec {
  direction: 1 | -1;
  initialDelaySeconds: number;
  gapSeconds: number;
  walkingSpeed: number;
}
export interface OfficeZombieFrame {
  active: boolean;
  /** Which crossing it is; −1 before the first. */
  cycle: number;
  direction: 1 | -1;
  emote: string | null;
  phase: "waiting" | "crossing" | "cooldown";
  progress: number;
  worldX: number;
  worldZ: number;
}
export interface OfficeZombieRuntime {
  nightStartedAt: number | null;
  frame: OfficeZombieFrame;
}
/** Who meets it reacts once in each crossing. */
export interface OfficeZombieEncounterRuntime {
  cycle: number;
  completedCycle: number;
  startedAtSeconds: number | null;
}
export interface OfficeZombieReactionFrame {
  active: boolean;
  emote: string | null;
  phase: "idle" | "shock" | "turning" | "fleeing";
  shakeX: number;
  speedMultiplier: number;
  turnProgress: number;
  fleeDistance: number;
}
export interface OfficeAgentZombieReactionState {
  active: boolean;
  emote: string | null;
  phase: "idle" | "fleeing" | "sheltering";
  run: boolean;
  speedMultiplier: number;
}

export const OFFICE_ZOMBIE_EVENT: OfficeZombieEventSpec = {
  direction: 1,
  initialDelaySeconds: 45,
  gapSeconds: 75,
  walkingSpeed: 0.9,
};
export const OFFICE_ZOMBIE_EMOTE = "🧟";
export const OFFICE_ZOMBIE_CAR_EMOTE = "😱";
export const OFFICE_ZOMBIE_PEDESTRIAN_EMOTE = "😱";
export const OFFICE_ZOMBIE_AGENT_EMOTE = "😨";
export const TOWN_PHONE_REACTION_ICONS = ["😂", "❤️", "👍", "🤔", "😮"] as const;
export const TOWN_PHONE_REACTION_SECONDS = 2.4;

const { floor, hypot, max, min, sin } = Math;
const BEYOND_ROAD = 1.4;
const smooth = (share: number) => share * share * (3 - 2 * share);

export const officeZombieTravelDuration = ({ walkingSpeed }: OfficeZombieEventSpec, roadLength: number): number =>
  (max(1, roadLength) + 2 * BEYOND_ROAD) / walkingSpeed;

export function writeOfficeZombieFrame(
  target: OfficeZombieFrame | undefined,
  active: boolean,
  cycle: number,
  direction: 1 | -1,
  emote: string | null,
  phase: OfficeZombieFrame["phase"],
  progress: number,
  worldX: number,
  worldZ: number,
): OfficeZombieFrame {
  // Sixty times a second: the record that is there is written again.
  return Object.assign(target ?? ({} as OfficeZombieFrame), {
    active,
    cycle,
    direction,
    emote,
    phase,
    progress,
    worldX,
    worldZ,
  });
}

export function officeZombieEventFrame(
  spec: OfficeZombieEventSpec,
  roadLength: number,
  elapsedSinceNightSeconds: number,
  roadCenterX = 0,
  roadCenterZ = 0,
  target?: OfficeZombieFrame,
): OfficeZombieFrame {
  const extent = max(1, roadLength) / 2 + BEYOND_ROAD;
  const travel = officeZombieTravelDuration(spec, roadLength);
  const relative = elapsedSinceNightSeconds - spec.initialDelaySeconds;
  const start = roadCenterX - spec.direction * extent;
  if (relative < 0)
    return writeOfficeZombieFrame(target, false, -1, spec.direction, null, "waiting", 0, start, roadCenterZ);
  const whole = travel + spec.gapSeconds;
  const cycle = floor(relative / whole);
  const within = relative - cycle * whole;
  const direction = (cycle % 2 ? -spec.direction : spec.direction) as 1 | -1;
  const progress = min(1, max(0, within / travel));
  const isCrossing = within < travel;
  return writeOfficeZombieFrame(
    target,
    isCrossing,
    cycle,
    direction,
    isCrossing ? OFFICE_ZOMBIE_EMOTE : null,
    isCrossing ? "crossing" : "cooldown",
    progress,
    roadCenterX + direction * extent * (2 * progress - 1),
    roadCenterZ,
  );
}

export function updateOfficeZombieRuntime(
  runtime: OfficeZombieRuntime,
  spec: OfficeZombieEventSpec,
  roadLength: number,
  elapsedSeconds: number,
  darkMode: boolean,
  roadCenterX: number,
  roadCenterZ: number,
): OfficeZombieFrame {
  if (!darkMode) {
    runtime.nightStartedAt = null;
    return writeOfficeZombieFrame(
      runtime.frame,
      false,
      -1,
      spec.direction,
      null,
      "waiting",
      0,
      roadCenterX,
      roadCenterZ,
    );
  }
  runtime.nightStartedAt ??= elapsedSeconds;
  const since = elapsedSeconds - runtime.nightStartedAt;
  return officeZombieEventFrame(spec, roadLength, since, roadCenterX, roadCenterZ, runtime.frame);
}

export const officeZombieEncountered = (
  { active, worldX, worldZ }: OfficeZombieFrame,
  { x, z }: { x: number; z: number },
  radius: number,
): boolean => active && hypot(worldX - x, worldZ - z) <= radius;

export interface OfficeZombieEncounter {
  active: boolean;
  cycle: number;
  elapsedSeconds: number;
  justStarted: boolean;
}
export function updateOfficeZombieEncounterReaction(
  runtime: OfficeZombieEncounterRuntime,
  zombie: OfficeZombieFrame,
  position: { x: number; z: number },
  radius: number,
  nowSeconds: number,
  reactionDurationSeconds: number,
): OfficeZombieEncounter {
  if (runtime.startedAtSeconds !== null) {
    const elapsedSeconds = max(0, nowSeconds - runtime.startedAtSeconds);
    if (elapsedSeconds < reactionDurationSeconds)
      return { active: true, cycle: runtime.cycle, elapsedSeconds, justStarted: false };
    runtime.completedCycle = runtime.cycle;
    runtime.startedAtSeconds = null;
  }
  if (zombie.cycle < 0) {
    Object.assign(runtime, { cycle: -1, completedCycle: -1, startedAtSeconds: null });
    return { active: false, cycle: -1, elapsedSeconds: 0, justStarted: false };
  }
  if (zombie.cycle === runtime.completedCycle || !officeZombieEncountered(zombie, position, radius))
    return { active: false, cycle: runtime.completedCycle, elapsedSeconds: 0, justStarted: false };
  runtime.cycle = zombie.cycle;
  runtime.startedAtSeconds = nowSeconds;
  return { active: true, cycle: zombie.cycle, elapsedSeconds: 0, justStarted: true };
}

interface Reaction {
  emote: string;
  shock: number;
  turn: number;
  end: number;
  shake: readonly [frequency: number, width: number];
  fleeSpeed: number;
  hurry: number;
}
function reactionFrame(
  { emote, shock, turn, end, shake, fleeSpeed, hurry }: Reaction,
  elapsed: number,
): OfficeZombieReactionFrame {
  const still = { active: true, emote, shakeX: 0, speedMultiplier: 0, turnProgress: 0, fleeDistance: 0 };
  if (!(elapsed >= 0 && elapsed < end))
    return { ...still, active: false, emote: null, phase: "idle", speedMultiplier: 1 };
  if (elapsed < shock)
    return { ...still, phase: "shock", shakeX: sin(shake[0] * elapsed) * shake[1] * (1 - elapsed / shock) };
  const turned = (elapsed - shock) / turn;
  // Tenths of a second don't add up exactly.
  if (turned < 1 - 1e-9) return { ...still, phase: "turning", turnProgress: smooth(turned) };
  const fleeDistance = max(0, elapsed - shock - turn) * fleeSpeed;
  return { ...still, phase: "fleeing", speedMultiplier: hurry, turnProgress: 1, fleeDistance };
}
export const officeCarZombieReactionFrame = (elapsedSeconds: number): OfficeZombieReactionFrame =>
  reactionFrame(
    {
      emote: OFFICE_ZOMBIE_CAR_EMOTE,
      shock: 0.72,
      turn: 0.62,
      end: 5.2,
      shake: [52, 0.11],
      fleeSpeed: 5.8,
      hurry: 1.32,
    },
    elapsedSeconds,
  );
export const officePedestrianZombieReactionFrame = (elapsedSeconds: number): OfficeZombieReactionFrame =>
  reactionFrame(
    {
      emote: OFFICE_ZOMBIE_PEDESTRIAN_EMOTE,
      shock: 0.48,
      turn: 0.34,
      end: 4.4,
      shake: [45, 0.055],
      fleeSpeed: 3.8,
      hurry: 1.28,
    },
    elapsedSeconds,
  );

export function officeAgentZombieReactionState(
  avoiding: boolean,
  zombieActive: boolean,
): OfficeAgentZombieReactionState {
  if (!avoiding) return { active: false, emote: null, phase: "idle", run: false, speedMultiplier: 1 };
  return zombieActive
    ? { active: true, emote: OFFICE_ZOMBIE_AGENT_EMOTE, phase: "fleeing", run: true, speedMultiplier: 1.32 }
    : { active: true, emote: "😥", phase: "sheltering", run: false, speedMultiplier: 1 };
}

/** One loop of the walk for each metre, so that its feet don't slide. */
export function officeZombieWalkAnimationTime(
  progress: number,
  roadLength: number,
  clipDurationSeconds: number,
): number {
  const gait = min(1, max(0, progress)) * (max(1, roadLength) + 2 * BEYOND_ROAD);
  const share = gait - floor(gait);
  return share < 1e-9 || share > 1 - 1e-9 ? 0 : share * max(0.001, clipDurationSeconds);
}

export function townPhoneReactionIndex(elapsedSeconds: number, phaseSeconds: number): number {
  const finite = (value: number) => (Number.isFinite(value) ? value : 0);
  const step = max(0, (finite(elapsedSeconds) + finite(phaseSeconds)) / TOWN_PHONE_REACTION_SECONDS);
  return floor(step + 4 * Number.EPSILON * max(1, step)) % TOWN_PHONE_REACTION_ICONS.length;
}
