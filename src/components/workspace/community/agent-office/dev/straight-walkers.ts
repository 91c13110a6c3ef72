import { OFFICE_WALKING_SPEED } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import type { TownMovementIntent } from "../activities/movement.ts";

interface Walk {
  key: string;
  plan: TownMovementIntent;
  from: Point;
  to: Point;
  startedAt: number;
  arrivesAt: number;
}
export interface Arrival {
  agentId: string;
  plan: TownMovementIntent;
}

/** Figures without legs, for looking at the office from above: each goes straight to where its plan says. */
export class StraightWalkers {
  readonly #walks = new Map<string, Walk>();
  readonly #onTheWay = new Set<Walk>();

  follow(plans: ReadonlyMap<string, TownMovementIntent>, now: number): void {
    for (const [id, { plan }] of this.#walks) if (!plans.has(id)) this.#forget(id, plan);
    for (const [id, plan] of plans) this.#send(id, plan, now);
  }

  positionOf(agentId: string, now: number): Point | undefined {
    const walk = this.#walks.get(agentId);
    if (!walk) return undefined;
    const { from, to, startedAt, arrivesAt } = walk;
    const share = now >= arrivesAt ? 1 : Math.max(0, (now - startedAt) / (arrivesAt - startedAt));
    return { x: from.x + (to.x - from.x) * share, y: to.y, z: from.z + (to.z - from.z) * share };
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
    const { destination: to, revision, phase, correlationId = "" } = plan;
    // Sitting down is no new way.
    const key = [revision, phase === "performing" ? "approaching" : phase, correlationId, to.x, to.z].join(":");
    if (known?.key === key) {
      known.plan = plan;
      return;
    }
    const from = this.positionOf(id, now) ?? to;
    const seconds = Math.hypot(to.x - from.x, to.z - from.z) / OFFICE_WALKING_SPEED;
    const walk: Walk = { key, plan, from, to, startedAt: now, arrivesAt: now + Math.max(1, seconds * 1000) };
    if (known) this.#onTheWay.delete(known);
    this.#walks.set(id, walk);
    this.#onTheWay.add(walk);
  }

  #forget(id: string, plan: TownMovementIntent): void {
    const walk = this.#walks.get(id);
    if (walk?.plan === plan) this.#onTheWay.delete(walk);
    this.#walks.delete(id);
  }
}
