import { OFFICE_SEATED_ROOT_Y, WORKSTATION_SEAT_LOCAL_Z } from "../domain/dimensions.ts";
import type { OfficeAgentState } from "../domain/office-agent.ts";
import { officeStateIsActiveWork } from "../activities/residents.ts";

// Somebody runs in from the right, in front of the chair, turns to the desk and sits down. The desk stands at the origin,
// and its user looks to +z.

/** Outside the picture. */
const RUN_START_X = 2.7;
export const RUN_METRES_PER_SECOND = 2.4;
const RUN_LANE_Z = -1.02;
const SEAT_Z = -WORKSTATION_SEAT_LOCAL_Z;
const RUN_TURN = -Math.PI / 2;
export const SEAT_SETTLE_SECONDS = 0.9;
/** The chair waits so far behind, and rolls along. */
const CHAIR_BACK_METRES = 0.62;
const LONGEST_STEP_SECONDS = 0.1;

export interface AtDesk {
  /** How far it still has to run. */
  x: number;
  /** From 0 to 1: how far it has sat down. */
  settle: number;
}
export const beginAtDesk = (isSeated: boolean): AtDesk => ({ x: isSeated ? 0 : RUN_START_X, settle: isSeated ? 1 : 0 });

export function advanceAtDesk({ x, settle }: AtDesk, seconds: number, isReduced: boolean): AtDesk {
  if (isReduced) return beginAtDesk(true);
  const step = Math.min(LONGEST_STEP_SECONDS, Math.max(0, seconds));
  const left = Math.max(0, x - RUN_METRES_PER_SECOND * step);
  return left > 0 ? { x: left, settle } : { x: 0, settle: Math.min(1, settle + step / SEAT_SETTLE_SECONDS) };
}

export interface DeskStance {
  x: number;
  y: number;
  z: number;
  turn: number;
  chairZ: number;
  isRunning: boolean;
}
export function stanceAtDesk({ x, settle }: AtDesk): DeskStance {
  const share = settle ** 3 * (settle * (6 * settle - 15) + 10);
  return {
    x,
    y: OFFICE_SEATED_ROOT_Y,
    z: RUN_LANE_Z + (SEAT_Z - RUN_LANE_Z) * share,
    turn: RUN_TURN * (1 - share),
    chairZ: SEAT_Z - CHAIR_BACK_METRES * (1 - share),
    isRunning: x > 0,
  };
}

const FALLBACK_ACCENT = "#5CC878";
const ERROR_LAMP_COLOR = "#E5533D";
export interface Lamp {
  colour: string;
  intensity: number;
}
/** The lamp on the desk breathes while somebody works, is bright when it is done, and red when something went wrong. */
export function lampOf(state: OfficeAgentState, accent: string, nowMs: number): Lamp {
  if (state === "error") return { colour: ERROR_LAMP_COLOR, intensity: 1 };
  const colour = /^#[\da-f]{6}$/i.test(accent) ? accent : FALLBACK_ACCENT;
  if (state === "idle") return { colour, intensity: 0.3 };
  if (state === "done") return { colour, intensity: 0.9 };
  return { colour, intensity: officeStateIsActiveWork(state) ? 0.72 + 0.1 * Math.sin(nowMs / 900) : 0.5 };
}
