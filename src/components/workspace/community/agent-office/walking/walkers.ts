import type { TownMovementIntent } from "../activities/movement.ts";
import type { TownInteractionSlot } from "../application/projection.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import { apart, aroundChair, type Leg, type Stance, stanceIn, type Surface, surfaceOf, Way } from "./legs.ts";

export type { Stance } from "./legs.ts";
export interface Arrival {
  agentId: string;
  plan: TownMovementIntent;
  /** No way leads there: it has stayed where it was. */
  isLost: boolean;
}
/** The corners of a way, or undefined where there is none. */
export type FindWay = (from: Point, to: Point) => readonly Point[] | undefined;
export interface WalkersWays {
  findWay: FindWay;
  closest(point: Readonly<Point>): Point | undefined;
  aside(from: Readonly<Point>, to: Readonly<Point>): Point;
}
/** Where floor and furniture are only drawn, everybody goes straight. */
export const STRAIGHT_WAYS: WalkersWays = {
  findWay: (_from, to) => [to],
  closest: (point) => ({ ...point }),
  aside: (_from, to) => ({ ...to }),
};

interface Walk {
  key: string;
  plan: TownMovementIntent;
  legs: readonly Leg[];
  /** The furniture at the end of the legs. */
  surface: Surface | undefined;
  /** The furniture from which the first legs lead back to the floor. */
  left?: { surface: Surface; legs: number } | undefined;
  /** What it does there. */
  activity: string | undefined;
  arrivesAt: number;
  isLost: boolean;
  /** It lets others pass at this moment. */
  waitsAt?: number;
}

/** Who can't get somewhere waits for a moment before it tells, so that two plans without a way don't chase each other. */
const LOST_MS = 600;
const LEFT = 0.7;
const DOORSTEP = 0.6;
const DOORSTEPS = 30;
const copy = ({ x, y, z }: Readonly<Point>): Point => ({ x, y, z });

function keyOf(plan: TownMovementIntent): string {
  const { destination, revision, phase, correlationId = "" } = plan;
  // Sitting down is no new way.
  const stage = phase === "performing" ? "approaching" : phase;
  return [revision, stage, correlationId, destination.x, destination.z].join(":");
}
/** Only who has come to do something does it. */
const activityOf = ({ phase, activity }: TownMovementIntent) =>
  phase === "idle" || phase === "leaving" ? undefined : activity;

/** Takes everybody where their plan says. Time is given, so an hour can pass in a moment. */
export class Walkers {
  /** Null until somebody knows the ways: nobody walks through furniture meanwhile, everybody is put in their place. */
  #ways: WalkersWays | null;
  /** For those who want less motion: everybody is where they belong at once. */
  isInstant = false;
  /** Before anybody looks, everybody is put where they belong. Later ones come in here. */
  entrance: Point | undefined;
  /** The user speaks to it: it stays where it is, whatever is planned meanwhile. */
  listener: string | undefined;
  /** Floor from which every place is within reach. */
  door: Point | undefined;
  #slots: ReadonlyMap<string, TownInteractionSlot> = new Map();
  #knowsSeats = false;
  readonly #walks = new Map<string, Walk>();
  readonly #onTheWay = new Set<Walk>();

  constructor(ways: WalkersWays | null = STRAIGHT_WAYS) {
    this.#ways = ways;
  }

  /**
   * Another floor, and perhaps other furniture. Who uses a piece that is still there stays on it, also where it has
   * moved; all others go on from the nearest floor.
   */
  setWays(ways: WalkersWays | null, slots: readonly TownInteractionSlot[], now: number): void {
    this.#ways = ways;
    this.#slots = new Map(slots.map((slot) => [slot.id, slot]));
    this.#knowsSeats = ways !== null;
    for (const [id, walk] of this.#walks) {
      const stance = this.stanceOf(id, now)!;
      const slot = this.#slots.get(walk.surface?.slotId ?? "");
      const { plan } = walk;
      const hasSettled = walk.surface !== undefined && now >= (walk.legs.at(-1)?.endsAt ?? 0);
      if (hasSettled && slot?.surface === walk.surface!.style) {
        const { destination, rotationY } = slot;
        const surface = this.#within({ ...walk.surface!, ...placeOf(slot) }, slot.approach);
        const there = { ...walk, key: keyOf(inPlace(plan, this.#slots)), surface };
        const isDue = this.#onTheWay.delete(walk);
        this.#set(id, { ...there, left: undefined, legs: [standing(destination, rotationY, now)] }, isDue);
        continue;
      }
      const floor = ways?.closest({ ...stance, y: OFFICE_FLOOR_Y }) ?? copy(stance);
      const legs = [standing(floor, stance.turn, now)];
      const onFloor = { ...walk, legs, left: undefined, surface: undefined, activity: undefined };
      this.#set(id, { ...onFloor, key: "" }, false);
      this.#send(id, { ...plan }, now);
    }
  }

  follow(plans: ReadonlyMap<string, TownMovementIntent>, now: number): void {
    for (const [id, walk] of this.#walks) {
      if (plans.has(id)) continue;
      this.#onTheWay.delete(walk);
      this.#walks.delete(id);
    }
    for (const [id, plan] of plans) if (id !== this.listener || !this.#walks.has(id)) this.#send(id, plan, now);
  }

  get isAnybodyWalking(): boolean {
    return this.#onTheWay.size > 0;
  }

  stanceOf(agentId: string, now: number): Stance | undefined {
    const walk = this.#walks.get(agentId);
    if (!walk) return undefined;
    const { legs, surface, activity } = walk;
    const leg = legs.find(({ endsAt }) => now < endsAt);
    if (leg) return walk.waitsAt === now ? { ...stanceIn(leg, now), isWalking: false, pace: 0 } : stanceIn(leg, now);
    const { to, turn } = legs.at(-1)!;
    return { ...to, turn, isWalking: false, activity, settled: surface && surface.style !== "stand" ? 1 : 0 };
  }

  /** The way that is left to somebody on foot. Undefined for all who stand, sit, or are just sitting down. */
  roadOf(agentId: string, now: number): { position: Point; route: Point[]; isLeaving: boolean } | undefined {
    const walk = this.#walks.get(agentId);
    const index = walk && this.#onTheWay.has(walk) ? walk.legs.findIndex(({ endsAt }) => now < endsAt) : -1;
    const leg = walk?.legs[index];
    if (!walk || leg?.kind !== "walk") return undefined;
    const left = walk.legs.slice(index).filter(({ kind }) => kind === "walk");
    return {
      position: copy(stanceIn(leg, now)),
      route: left.map(({ to }) => to),
      isLeaving: index < (walk.left?.legs ?? 0),
    };
  }
  /** Whoever is on foot is for so long where it was. */
  wait(agentId: string, ms: number, now: number): void {
    const walk = this.#walks.get(agentId);
    const index = walk?.legs.findIndex(({ endsAt }) => now < endsAt) ?? -1;
    if (!walk || walk.legs[index]?.kind !== "walk") return;
    // Not back beyond the corner that it has just passed.
    const late = Math.min(ms, now - walk.legs[index].startsAt);
    const legs = walk.legs.map((leg, at) =>
      at < index ? leg : { ...leg, startsAt: leg.startsAt + late, endsAt: leg.endsAt + late },
    );
    Object.assign(walk, { legs, arrivesAt: walk.arrivesAt + late, waitsAt: now });
  }
  /** Plans its way anew from where it is. */
  lookAround(agentId: string, now: number): void {
    const walk = this.#walks.get(agentId);
    if (!walk || !this.#onTheWay.has(walk)) return;
    this.#set(agentId, { ...walk, ...this.#from(walk, inPlace(walk.plan, this.#slots), now) }, true);
  }

  /** Goes to another place without a new plan, as around a table. Whoever is on the way to a plan isn't disturbed. */
  stroll(agentId: string, place: Point, turn: number, now: number): void {
    const walk = this.#walks.get(agentId);
    const start = this.stanceOf(agentId, now);
    if (!walk || !start || this.#onTheWay.has(walk) || apart(walk.legs.at(-1)!.to, place) < 0.01) return;
    const corners = this.#ways?.findWay(start, place);
    if (!corners) return;
    const way = new Way(copy(start), start.turn, now);
    if (this.isInstant) way.keep(standing(place, turn, now));
    else {
      way.walk([...corners, place], "");
      way.face(turn);
    }
    // From here it leaves, not from where it began.
    const surface = walk.surface && { ...walk.surface, approach: corners.at(-1) ?? copy(place) };
    Object.assign(walk, { legs: way.legs, surface, left: undefined });
  }

  /** Whoever is on the way to furniture is there at once. Gives back where it was. */
  hurry(agentId: string, now: number): Stance | undefined {
    const walk = this.#walks.get(agentId);
    if (!walk?.surface || walk.isLost || !this.#onTheWay.has(walk)) return undefined;
    const before = this.stanceOf(agentId, now);
    const { destination, rotationY } = walk.surface;
    Object.assign(walk, { legs: [standing(destination, rotationY, now)], left: undefined, arrivesAt: now });
    return before;
  }

  nextArrivalAt(): number {
    let next = Infinity;
    for (const { arrivesAt } of this.#onTheWay) if (arrivesAt < next) next = arrivesAt;
    return next;
  }

  /** Who has arrived by now, or has found no way, each once. */
  arrivals(now: number): Arrival[] {
    const arrived = [...this.#onTheWay].filter(({ arrivesAt }) => arrivesAt <= now);
    for (const walk of arrived) this.#onTheWay.delete(walk);
    return arrived.map(({ plan, isLost }) => ({ agentId: plan.sourceAgentId, plan, isLost }));
  }

  #set(id: string, walk: Walk, isOnTheWay: boolean): void {
    const known = this.#walks.get(id);
    if (known) this.#onTheWay.delete(known);
    this.#walks.set(id, walk);
    if (isOnTheWay) this.#onTheWay.add(walk);
  }

  #send(id: string, wish: TownMovementIntent, now: number): void {
    const known = this.#walks.get(id);
    if (known?.plan === wish) return;
    if (known && this.#isGone(wish)) {
      // A wish from the office that stood before: until there is another one, nobody sits on what isn't there.
      known.plan = wish;
      return;
    }
    const plan = inPlace(wish, this.#slots);
    const key = keyOf(plan);
    if (known?.key === key) {
      known.plan = wish;
      known.activity = activityOf(plan);
      return;
    }
    const isPlaced = known && (this.entrance || !known.plan.provisionalInitialPlacement);
    const walk = isPlaced ? this.#from(known, plan, now) : this.#into(plan, now);
    this.#set(id, { ...walk, key, plan: wish }, true);
  }

  #isGone({ interactionSlotId: slotId }: TownMovementIntent): boolean {
    return slotId !== undefined && this.#knowsSeats && !this.#slots.has(slotId);
  }

  /** Somebody who wasn't there: through the door, or before anybody looks right to the place. */
  #into(plan: TownMovementIntent, now: number): Omit<Walk, "key" | "plan"> {
    const surface = this.#surfaceOf(plan, this.entrance ?? plan.destination);
    const target = surface?.approach ?? plan.destination;
    const door = this.entrance && !this.isInstant ? this.#doorstep(this.entrance, now) : undefined;
    const corners = door && this.#ways?.findWay(door, target);
    const start = corners ? door : (this.#ways?.closest(target) ?? target);
    const way = new Way(copy(start), plan.arrivalRotationY ?? 0, now);
    return this.#along(way, plan, surface, corners || []);
  }

  /** Several who come at once don't stand in each other. */
  #doorstep(entrance: Point, now: number): Point {
    const taken = [...this.#walks.keys()].flatMap((id) => this.stanceOf(id, now) ?? []);
    for (let place = 0; place < DOORSTEPS; place++) {
      const [aside, behind] = [[0, -1, 1, -2, 2][place % 5]!, Math.floor(place / 5)];
      const wanted = { ...entrance, x: entrance.x + aside * DOORSTEP, z: entrance.z - behind * DOORSTEP };
      const step = this.#ways?.aside(entrance, wanted) ?? wanted;
      if (taken.every((other) => apart(step, other) > DOORSTEP - 0.1)) return step;
    }
    return entrance;
  }

  #from(known: Walk, plan: TownMovementIntent, now: number): Omit<Walk, "key" | "plan"> {
    const stance = this.stanceOf(plan.sourceAgentId, now)!;
    if (this.isInstant || !this.#ways) {
      const surface = this.#surfaceOf(plan, stance);
      const place = surface?.destination ?? this.#ways?.closest(plan.destination) ?? plan.destination;
      const turn = surface?.rotationY ?? plan.arrivalRotationY ?? stance.turn;
      return {
        legs: [standing(place, turn, now)],
        surface,
        activity: activityOf(plan),
        arrivesAt: now + 1,
        isLost: false,
      };
    }
    const way = new Way(copy(stance), stance.turn, now);
    const index = known.legs.findIndex(({ endsAt }) => now < endsAt);
    const isGettingUp = index >= 0 && index < (known.left?.legs ?? 0);
    const isOnFloor = known.legs[index]?.kind === "walk";
    const seat = isGettingUp ? known.left!.surface : isOnFloor ? undefined : known.surface;
    // Something else on the same seat.
    if (
      seat &&
      !isGettingUp &&
      seat.slotId === plan.interactionSlotId &&
      apart(seat.destination, plan.destination) < 0.02
    )
      return { ...known, activity: activityOf(plan), arrivesAt: Math.max(now + 1, known.arrivesAt) };
    const floor = seat?.approach ?? way.place;
    const surface = this.#surfaceOf(plan, floor);
    const target = surface?.approach ?? plan.destination;
    // Beside the seat that it leaves is far enough.
    const isThere = seat !== undefined && !surface && apart(floor, target) < LEFT;
    const corners = isThere ? [] : this.#ways.findWay(floor, target);
    if (!corners && this.door && !this.#ways.findWay(floor, this.door)) {
      // Shut in by a wall, where nobody could ever help: it comes in anew.
      const fromDoor = this.#ways.findWay(this.door, target);
      if (fromDoor) return this.#along(new Way(copy(this.door), stance.turn, now), plan, surface, fromDoor);
    }
    if (!corners && seat && index < 0) return { ...known, arrivesAt: now + LOST_MS, isLost: true };
    // Who is getting up already goes on with that, whatever was wished before.
    if (isGettingUp) for (const leg of known.legs.slice(index, known.left!.legs)) way.keep(leg);
    else if (seat) way.leave(seat, stance.settled ?? 0);
    const left = seat && { surface: seat, legs: way.legs.length };
    if (corners) return { ...this.#along(way, plan, surface, corners), left };
    if (!way.legs.length) way.keep(standing(way.place, way.turn, now));
    return { legs: way.legs, left, surface: undefined, activity: undefined, arrivesAt: way.at + LOST_MS, isLost: true };
  }

  #surfaceOf(plan: TownMovementIntent, from: Readonly<Point>): Surface | undefined {
    const surface = surfaceOf(plan);
    return surface && this.#within(surface, from);
  }
  /** The furniture with the floor at which one arrives from there. */
  #within(surface: Surface, from: Readonly<Point>): Surface {
    const around = aroundChair(surface, from);
    const approach = this.#ways?.closest(surface.approach) ?? surface.approach;
    if (!around) return { ...surface, approach, beside: undefined };
    return { ...surface, approach: this.#ways?.aside(approach, around.behind) ?? approach, beside: around.beside };
  }

  #along(
    way: Way,
    plan: TownMovementIntent,
    surface: Surface | undefined,
    corners: readonly Point[],
  ): Omit<Walk, "key" | "plan"> {
    way.walk(corners, plan.activity);
    const approach = copy(way.place);
    if (surface) way.arrive(surface, plan.activity);
    else if (plan.arrivalRotationY !== undefined && plan.phase !== "leaving") way.face(plan.arrivalRotationY);
    if (!way.legs.length) way.keep(standing(way.place, way.turn, way.at));
    return {
      legs: way.legs,
      surface: surface && { ...surface, approach },
      activity: activityOf(plan),
      arrivesAt: way.at,
      isLost: false,
    };
  }
}

const standing = (place: Readonly<Point>, turn: number, now: number): Leg => {
  const at = copy(place);
  return { kind: "step", from: at, to: at, turnFrom: turn, turn, startsAt: now - 1, endsAt: now };
};
const placeOf = ({ destination, approach, rotationY }: TownInteractionSlot) => ({ destination, approach, rotationY });

/** The same plan, where its furniture stands now: a plan may be older than the office. */
function inPlace(plan: TownMovementIntent, slots: ReadonlyMap<string, TownInteractionSlot>): TownMovementIntent {
  const slot = slots.get(plan.interactionSlotId ?? "");
  if (!slot || !plan.surfaceArrival || slot.surface !== plan.surfaceArrival.style) return plan;
  const { destination, approach, rotationY } = slot;
  return {
    ...plan,
    destination: copy(destination),
    arrivalRotationY: rotationY,
    surfaceArrival: { ...plan.surfaceArrival, approach: copy(approach), rotationY },
  };
}
