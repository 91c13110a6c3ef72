import type { TownMovementIntent } from "../activities/movement.ts";
import type { Point } from "../domain/geometry.ts";
import { officeAgentZombieReactionState, officeZombieEncountered, type OfficeZombieFrame } from "../domain/zombie.ts";

/** So near everybody runs who is outside. The front wall is farther from the street. */
const MEETS = 10;
/** From here on it is gone for whoever has run in. */
const LOSES = 13;
const SHELTER_SECONDS = 6;

type Plans = ReadonlyMap<string, TownMovementIntent>;
export interface FrightenedTown {
  seconds: number;
  /** The night's visitor, while there may be one. */
  visitor: Readonly<OfficeZombieFrame> | undefined;
  /** Floor inside the entrance. */
  shelters: readonly Point[];
  placeOf(this: void, id: string): Readonly<Point> | undefined;
  /** Whoever has work goes to it, whatever walks the street. */
  isFree(this: void, id: string): boolean;
}
interface Escape {
  plan: TownMovementIntent;
  from: Readonly<Point>;
  isNear: boolean;
  until: number;
}

/** Whoever sits outside when something odd comes along the street runs in, and goes on with what they did when it has gone. */
export class Fright {
  readonly #escapes = new Map<string, Escape>();

  /** Looks who is afraid now; true when somebody else is than before. */
  update({ seconds, visitor, shelters, placeOf, isFree }: FrightenedTown, plans: Plans): boolean {
    let hasChanged = false;
    for (const [id, escape] of this.#escapes) {
      escape.isNear = visitor !== undefined && officeZombieEncountered(visitor, escape.from, LOSES);
      if (escape.isNear) escape.until = seconds + SHELTER_SECONDS;
      if (visitor && seconds < escape.until && plans.has(id) && isFree(id)) continue;
      hasChanged = this.#escapes.delete(id);
    }
    if (!visitor?.active || !shelters.length) return hasChanged;
    for (const [id, { revision }] of plans) {
      const from = this.#escapes.has(id) ? undefined : placeOf(id);
      if (!from || !isFree(id) || !officeZombieEncountered(visitor, from, MEETS)) continue;
      const destination = shelters[this.#escapes.size % shelters.length]!;
      const plan = { sourceAgentId: id, activity: "escape", phase: "idle", destination, revision } as const;
      this.#escapes.set(id, { plan, from, isNear: true, until: seconds + SHELTER_SECONDS });
      hasChanged = true;
    }
    return hasChanged;
  }

  /** Where everybody really goes. */
  over(plans: Plans): Plans {
    if (!this.#escapes.size) return plans;
    // Who has just been given work is wanted at the desk in the same moment.
    const escape = (id: string, { activity }: TownMovementIntent) =>
      activity === "desk" ? undefined : this.#escapes.get(id)?.plan;
    return new Map([...plans].map(([id, plan]) => [id, escape(id, plan) ?? plan]));
  }

  isFleeing(id: string): boolean {
    return this.#escapes.has(id);
  }

  get emotes(): { id: string; label: string }[] {
    return [...this.#escapes].flatMap(([id, { isNear }]) => {
      const { emote: label } = officeAgentZombieReactionState(true, isNear);
      return label ? [{ id, label }] : [];
    });
  }
}
