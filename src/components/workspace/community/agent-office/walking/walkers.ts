import type { TownMovementIntent } from "../activities/movement.ts";
import { OFFICE_WALKING_SPEED } from "../domain/dimensions.ts";
import { headingOf, type Point } from "../domain/geometry.ts";

export interface Arrival {
  agentId: string;
  plan: TownMovementIntent;
}
/** Where a figure is, and which way it looks. */
export interface Stance extends Point {
  turn: number;
  isWalking: boolean;
}
/** The corners of a way, without where it begins. */
export type FindWay = (from: Point, to: Point) => readonly Point[];

interface Leg {
  from: Point;
  to: Point;
  turn: number;
  startsAt: number;
  endsAt: number;
}
interface Walk {
  key: string;
  plan: TownMovementIntent;
  legs: Leg[];
  /** Which way it looks once it is there. */
  turn: number;
  arrivesAt: number;
}

const { hypot, max } = Math;
const apart = (left: Point, right: Point) => hypot(left.x - right.x, left.z - right.z);

/** Takes everybody where their plan says. Time is given, so an hour can pass in a moment. */
export class Walkers {
  #findWay: FindWay;
  /** For those who want less motion: everybody is where they belong at once. */
  isInstant = false;
  /** Before anybody looks, everybody is put where they belong. Later ones come in here. */
  entrance: Point | undefined;
  readonly #walks = new Map<string, Walk>();
  readonly #onTheWay = new Set<Walk>();

  constructor(findWay: FindWay = (_from, to) => [to]) {
    this.#findWay = findWay;
  }

  /** From the next way on. */
  setWays(findWay: FindWay): void {
    this.#findWay = findWay;
  }

  follow(plans: ReadonlyMap<string, TownMovementIntent>, now: number): void {
    for (const [id, walk] of this.#walks) {
      if (plans.has(id)) continue;
      this.#onTheWay.delete(walk);
      this.#walks.delete(id);
    }
    for (const [id, plan] of plans) this.#send(id, plan, now);
  }

  get isAnybodyWalking(): boolean {
    return this.#onTheWay.size > 0;
  }

  stanceOf(agentId: string, now: number): Stance | undefined {
    const walk = this.#walks.get(agentId);
    if (!walk) return undefined;
    const leg = walk.legs.find(({ endsAt }) => now < endsAt);
    if (!leg) return { ...walk.legs.at(-1)!.to, turn: walk.turn, isWalking: false };
    const { from, to, turn, startsAt, endsAt } = leg;
    const share = max(0, (now - startsAt) / (endsAt - startsAt));
    const between = (one: number, other: number) => one + (other - one) * share;
    return { x: between(from.x, to.x), y: between(from.y, to.y), z: between(from.z, to.z), turn, isWalking: true };
  }

  /** Goes to another place without a new plan, as around a table. Whoever is on the way to a plan isn't disturbed. */
  stroll(agentId: string, place: Point, turn: number, now: number): void {
    const walk = this.#walks.get(agentId);
    const start = this.stanceOf(agentId, now);
    if (!walk || !start || this.#onTheWay.has(walk) || apart(walk.legs.at(-1)!.to, place) < 0.01) return;
    const legs: Leg[] = [];
    let [from, at]: [Point, number] = [{ x: start.x, y: start.y, z: start.z }, now];
    for (const to of this.#findWay(from, place)) {
      const far = apart(from, to);
      if (far < 0.01) continue;
      const endsAt = at + (this.isInstant ? 1 : (far / OFFICE_WALKING_SPEED) * 1000);
      legs.push({ from, to, turn: headingOf(to.x - from.x, to.z - from.z), startsAt: at, endsAt });
      [from, at] = [to, endsAt];
    }
    if (legs.length) Object.assign(walk, { legs, turn });
  }

  nextArrivalAt(): number {
    let next = Infinity;
    for (const { arrivesAt } of this.#onTheWay) if (arrivesAt < next) next = arrivesAt;
    return next;
  }

  /** Who has arrived by now, each once. */
  arrivals(now: number): Arrival[] {
    const arrived = [...this.#onTheWay].filter(({ arrivesAt }) => arrivesAt <= now);
    for (const walk of arrived) this.#onTheWay.delete(walk);
    return arrived.map(({ plan }) => ({ agentId: plan.sourceAgentId, plan }));
  }

  #send(id: string, plan: TownMovementIntent, now: number): void {
    const known = this.#walks.get(id);
    if (known?.plan === plan) return;
    const { destination, revision, phase, correlationId = "", surfaceArrival, arrivalRotationY } = plan;
    // Sitting down is no new way.
    const key = [revision, phase === "performing" ? "approaching" : phase, correlationId, destination.x, destination.z];
    if (known?.key === key.join(":")) {
      known.plan = plan;
      return;
    }
    const start = this.entrance || !known?.plan.provisionalInitialPlacement ? this.stanceOf(id, now) : undefined;
    const from = start ?? this.entrance ?? surfaceArrival?.approach ?? destination;
    const gate = surfaceArrival?.approach;
    const corners = [...(apart(from, gate ?? destination) > 0.05 ? this.#findWay(from, gate ?? destination) : [])];
    const walked = gate ? [...corners, gate, destination] : corners.length ? corners : [destination];
    const legs: Leg[] = [];
    let [place, at]: [Point, number] = [{ x: from.x, y: from.y, z: from.z }, now];
    for (const [index, to] of walked.entries()) {
      const far = apart(place, to);
      if (far < 0.01 && index < walked.length - 1) continue;
      const endsAt = at + (this.isInstant ? 1 : max(1, (far / OFFICE_WALKING_SPEED) * 1000));
      // One sits down backwards, and gets up the way one sat.
      const isSettling = gate !== undefined && to === destination;
      const turn =
        isSettling && surfaceArrival?.style !== "stand"
          ? (arrivalRotationY ?? 0)
          : far < 0.05
            ? (start?.turn ?? arrivalRotationY ?? 0)
            : headingOf(to.x - place.x, to.z - place.z);
      legs.push({ from: place, to, turn, startsAt: at, endsAt });
      [place, at] = [to, endsAt];
    }
    const turn = arrivalRotationY ?? legs.at(-1)!.turn;
    const walk: Walk = { key: key.join(":"), plan, legs, turn, arrivesAt: at };
    if (known) this.#onTheWay.delete(known);
    this.#walks.set(id, walk);
    this.#onTheWay.add(walk);
  }
}
