import { OFFICE_WALKING_SPEED, RESIDENT_RADIUS } from "./dimensions.ts";
import type { Point } from "./geometry.ts";
import { byText } from "./stable-unit.ts";

/** Somebody who walks, as the scene tells of it. */
export interface TownMotionRegistration {
  residentId: string;
  position: Readonly<Point>;
  target: Readonly<Point>;
  /** The way that is left. */
  route: readonly Readonly<Point>[];
  radius?: number;
  /** Only those who walk to the same group of seats make way for each other here. */
  reservationGroup?: string;
  reservationCapacity?: number;
  occupiesActivityPoint: boolean;
}
export interface TownMotionStepDecision {
  allowed: boolean;
  /** It has waited for so long that another way is worth a try. */
  replan: boolean;
  lastSafePosition: Point;
}
interface Entry extends TownMotionRegistration {
  radius: number;
  reservedAt: number;
  reservedPoints: Point[];
  waitStartedAt: number | null;
  lastSafePosition: Point;
}

export const RESERVATION_HORIZON_SECONDS = 0.8;
export const WALKING_SPEED_METERS_PER_SECOND = OFFICE_WALKING_SPEED;
export const PRIORITY_BOOST_MILLISECONDS = 1500;
export const REPLAN_WAIT_MILLISECONDS = 4000;
export const DEFAULT_RESIDENT_RADIUS = RESIDENT_RADIUS;
const DEFAULT_CAPACITY = 2;
const SINGLE_FILE_CLEARANCE = 0.18;
const SAME_TARGET = 0.02;
const NO_LENGTH = 0.0001;

const { hypot, max, min } = Math;
const copy = ({ x, y, z }: Readonly<Point>): Point => ({ x, y, z });
/** One walks on the floor: height doesn't keep two apart. */
const apart = (left: Readonly<Point>, right: Readonly<Point>) => hypot(left.x - right.x, left.z - right.z);

/** The points that somebody is about to pass, as far as the horizon. */
export function reservationPoints(start: Readonly<Point>, route: readonly Readonly<Point>[], radius: number): Point[] {
  const points = [copy(start)];
  const step = max(0.12, 0.75 * radius);
  let budget = RESERVATION_HORIZON_SECONDS * WALKING_SPEED_METERS_PER_SECOND;
  let from = start;
  for (const to of route) {
    const length = apart(from, to);
    if (length < NO_LENGTH) continue;
    const walked = min(length, budget);
    const at = (distance: number): Point => ({
      x: from.x + ((to.x - from.x) * distance) / length,
      y: from.y + ((to.y - from.y) * distance) / length,
      z: from.z + ((to.z - from.z) * distance) / length,
    });
    for (let distance = step; distance < walked; distance += step) points.push(at(distance));
    points.push(at(walked));
    budget -= walked;
    if (budget <= NO_LENGTH) break;
    from = to;
  }
  return points;
}

/** Lets those who want to the same place pass one after the other, whoever has waited longest before the others. */
export class TownMotionCoordinator {
  readonly #entries = new Map<string, Entry>();
  readonly #groups = new Map<string, Set<Entry>>();

  syncResidents(residentIds: readonly string[]): void {
    const present = new Set(residentIds);
    for (const [id, entry] of this.#entries) if (!present.has(id)) this.#forget(entry);
  }

  update(registration: TownMotionRegistration, now: number): void {
    const { residentId, position, target, route, reservationGroup } = registration;
    const known = this.#entries.get(residentId);
    const isSame =
      known !== undefined &&
      known.reservationGroup === reservationGroup &&
      apart(known.target, target) <= SAME_TARGET &&
      Math.abs(known.target.y - target.y) <= SAME_TARGET;
    const entry: Entry = {
      ...registration,
      position: copy(position),
      target: copy(target),
      route: route.map(copy),
      radius: registration.radius ?? DEFAULT_RESIDENT_RADIUS,
      reservedAt: isSame ? known.reservedAt : now,
      reservedPoints: isSame ? known.reservedPoints : [],
      waitStartedAt: isSame ? known.waitStartedAt : null,
      lastSafePosition: isSame ? known.lastSafePosition : copy(position),
    };
    if (known) this.#forget(known);
    this.#entries.set(residentId, entry);
    if (!reservationGroup) return;
    const group = this.#groups.get(reservationGroup);
    if (group) group.add(entry);
    else this.#groups.set(reservationGroup, new Set([entry]));
  }

  requestStep(residentId: string, proposed: Readonly<Point>, now: number): TownMotionStepDecision {
    const own = this.#entries.get(residentId);
    if (!own) return { allowed: true, replan: false, lastSafePosition: copy(proposed) };
    own.reservedPoints = reservationPoints(proposed, own.route, own.radius);
    const rivals = [...(this.#groups.get(own.reservationGroup ?? "") ?? [])].filter(
      (other) => other !== own && reservationsConflict(own, other),
    );
    const capacity = max(
      1,
      min(...[own, ...rivals].map(({ reservationCapacity }) => reservationCapacity ?? DEFAULT_CAPACITY)),
    );
    const before = rivals.filter((other) => comparePriority(other, own, now) < 0).length;
    if (before < capacity) {
      own.position = copy(proposed);
      own.lastSafePosition = copy(proposed);
      own.waitStartedAt = null;
      return { allowed: true, replan: false, lastSafePosition: own.lastSafePosition };
    }
    own.reservedPoints = [];
    own.waitStartedAt ??= now;
    return {
      allowed: false,
      replan: now - own.waitStartedAt >= REPLAN_WAIT_MILLISECONDS,
      lastSafePosition: own.lastSafePosition,
    };
  }

  clear(): void {
    this.#entries.clear();
    this.#groups.clear();
  }

  #forget(entry: Entry): void {
    this.#entries.delete(entry.residentId);
    const group = entry.reservationGroup && this.#groups.get(entry.reservationGroup);
    if (!group) return;
    group.delete(entry);
    if (!group.size) this.#groups.delete(entry.reservationGroup!);
  }
}

function reservationsConflict(own: Entry, other: Entry): boolean {
  const isSingleFile =
    min(own.reservationCapacity ?? DEFAULT_CAPACITY, other.reservationCapacity ?? DEFAULT_CAPACITY) <= 1;
  const least = own.radius + other.radius + (isSingleFile ? SINGLE_FILE_CLEARANCE : 0);
  const theirs = other.reservedPoints.length ? other.reservedPoints : [other.position];
  return own.reservedPoints.some(({ x, z }) =>
    theirs.some((point) => (point.x - x) ** 2 + (point.z - z) ** 2 < least * least),
  );
}

function comparePriority(left: Entry, right: Entry, now: number): number {
  const hasWaited = ({ waitStartedAt }: Entry) =>
    waitStartedAt !== null && now - waitStartedAt >= PRIORITY_BOOST_MILLISECONDS;
  return (
    Number(right.occupiesActivityPoint) - Number(left.occupiesActivityPoint) ||
    Number(hasWaited(right)) - Number(hasWaited(left)) ||
    left.reservedAt - right.reservedAt ||
    byText(left.residentId, right.residentId)
  );
}
