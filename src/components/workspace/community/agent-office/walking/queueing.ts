import type { TownMovementIntent } from "../activities/movement.ts";
import { TownMotionCoordinator } from "../domain/motion-coordinator.ts";
import type { Walkers } from "./walkers.ts";

/** After a pause of the picture nobody is held back for all of it. */
const LONGEST_STEP_MS = 250;

/** Who walks to the same seats as others waits until they are past, and after a while looks for another way. */
export class Queueing {
  readonly #coordinator = new TownMotionCoordinator();
  readonly #walkers: Walkers;
  /** Those who have waited long enough: from now on they only step aside. */
  readonly #impatient = new Set<string>();
  #now = 0;

  constructor(walkers: Walkers) {
    this.#walkers = walkers;
  }

  update(plans: ReadonlyMap<string, TownMovementIntent>, now: number): void {
    const { listener } = this.#walkers;
    if (listener !== undefined) this.#walkers.wait(listener, now - this.#now, now);
    const passed = Math.min(LONGEST_STEP_MS, now - this.#now);
    this.#now = now;
    const walking = [...plans].flatMap(([id, { reservationGroup }]) => {
      const road = reservationGroup === undefined ? undefined : this.#walkers.roadOf(id, now);
      return road ? [{ id, reservationGroup: reservationGroup!, road }] : [];
    });
    this.#coordinator.syncResidents(walking.map(({ id }) => id));
    for (const id of this.#impatient) if (!walking.some((one) => one.id === id)) this.#impatient.delete(id);
    for (const { id, reservationGroup, road } of walking) {
      const { position, route, isLeaving } = road;
      const target = route.at(-1) ?? position;
      const figure = { residentId: id, position, target, route, reservationGroup, occupiesActivityPoint: isLeaving };
      this.#coordinator.update(figure, now);
    }
    for (const { id, road } of walking) {
      if (id === listener) continue;
      const { allowed, replan } = this.#coordinator.requestStep(id, road.position, now);
      if (allowed) this.#impatient.delete(id);
      else if (replan && !this.#impatient.has(id)) {
        this.#impatient.add(id);
        this.#walkers.lookAround(id, now);
      } else if (!replan) this.#walkers.wait(id, passed, now);
    }
  }
}
