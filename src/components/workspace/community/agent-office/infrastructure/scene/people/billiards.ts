import { headingOf, type Point } from "../../../domain/geometry.ts";
import { byText } from "../../../domain/stable-unit.ts";

// Who shoots at a billiards table, from where, and how far the ball rolls.

export interface OfficeBilliardsTableTurn {
  shooterId: string | null;
  turnStartedAtSeconds: number;
  /** Null while the shooter is on the way to the place. */
  shotStartedAtSeconds: number | null;
  /** Grows with each turn; the caller takes it modulo the places. */
  stanceIndex: number;
  playerIds: readonly string[];
}
export interface BilliardsTurnInput {
  /** Sorted, so that the same one follows on every computer. */
  playerIds: readonly string[];
  nowSeconds: number;
  /** As long as the clip of a shot. */
  turnSeconds: number;
  shooterSettled: boolean;
}
/** Whoever hasn't come to the place by then is passed over. */
const PATIENCE_SECONDS = 6;

export function officeBilliardsTableTurnNext(
  previous: OfficeBilliardsTableTurn | undefined,
  { playerIds, nowSeconds, turnSeconds, shooterSettled }: BilliardsTurnInput,
): OfficeBilliardsTableTurn {
  const stanceIndex = previous?.stanceIndex ?? 0;
  const begin = (shooterId: string | null, index = stanceIndex + 1): OfficeBilliardsTableTurn => ({
    shooterId,
    turnStartedAtSeconds: nowSeconds,
    shotStartedAtSeconds: null,
    stanceIndex: index,
    playerIds,
  });
  const [first] = playerIds;
  if (first === undefined) return begin(null, stanceIndex);
  const shooter = previous?.shooterId ?? null;
  if (!previous || shooter === null) return begin(first, stanceIndex);
  const after = (order: readonly string[]) => {
    const at = order.indexOf(shooter);
    return [...order.slice(at + 1), ...order.slice(0, at)].find((id) => playerIds.includes(id));
  };
  if (!playerIds.includes(shooter)) return begin(after(previous.playerIds) ?? first);
  const { shotStartedAtSeconds, turnStartedAtSeconds } = previous;
  if (shotStartedAtSeconds === null && shooterSettled)
    return { ...previous, shotStartedAtSeconds: nowSeconds, playerIds };
  const isOver =
    shotStartedAtSeconds === null
      ? nowSeconds - turnStartedAtSeconds > PATIENCE_SECONDS
      : nowSeconds >= shotStartedAtSeconds + turnSeconds;
  return isOver ? begin(after(playerIds) ?? shooter) : { ...previous, playerIds };
}

export interface BilliardsStance {
  position: Point;
  rotationY: number;
}
/** Half of how far two players stand apart, where the table doesn't tell. */
const FALLBACK_HALF_METRES = 1.2;
/** Room for the cue's way back. */
const CLEARANCE_METRES = 0.02;
/** Between those who watch. */
const SPREAD_METRES = 0.7;

/** Four places around a table, one turn at this end and the next at the other. */
export function officeBilliardsTableStances(
  slots: readonly { destination: Point; rotationY: number }[],
): BilliardsStance[] {
  const [first, second] = slots;
  if (!first) return [];
  const { x, y, z } = first.destination;
  const [dx, dz] = second ? [second.destination.x - x, second.destination.z - z] : [0, 0];
  const measured = Math.hypot(dx, dz) / 2;
  const isMeasured = measured >= 0.01;
  const half = isMeasured ? measured : FALLBACK_HALF_METRES;
  const axis = isMeasured
    ? { x: dx / (2 * measured), z: dz / (2 * measured) }
    : { x: Math.sin(first.rotationY), z: Math.cos(first.rotationY) };
  const centre = { x: x + axis.x * half, z: z + axis.z * half };
  const far = half + CLEARANCE_METRES;
  return [-SPREAD_METRES, SPREAD_METRES].flatMap((spread) =>
    [-1, 1].map((end) => {
      const position = {
        x: centre.x + axis.x * far * end + axis.z * spread,
        y,
        z: centre.z + axis.z * far * end - axis.x * spread,
      };
      return { position, rotationY: headingOf(centre.x - position.x, centre.z - position.z) };
    }),
  );
}

/** When in the clip of a shot the cue meets the ball. */
export const OFFICE_BILLIARDS_IMPACT_RATIO = 0.565;
const BALL_TRAVEL_SECONDS = 1.5;
const BALL_TRAVEL_METRES = 0.62;
const BALL_TRAVEL_REDUCED_METRES = 0.12;

export function officeBilliardsBallTravel(
  shotElapsedSeconds: number,
  turnSeconds: number,
  reducedMotion: boolean,
): number {
  const since = shotElapsedSeconds - turnSeconds * OFFICE_BILLIARDS_IMPACT_RATIO;
  const share = Math.min(1, Math.max(0, since / BALL_TRAVEL_SECONDS));
  return share * share * (3 - 2 * share) * (reducedMotion ? BALL_TRAVEL_REDUCED_METRES : BALL_TRAVEL_METRES);
}

/** The table of somebody's place: all places of one table begin with it and a colon. */
export const officeBilliardsTableKeyForReservationGroup = (group: string): string | undefined =>
  group.includes(":") ? group.slice(0, group.lastIndexOf(":")) : undefined;

/** Somebody at a table, where they really are. */
export interface BilliardsPlayer extends Point {
  id: string;
  slotId: string;
  isWalking: boolean;
}
export interface BilliardsAssignment {
  /** Where this player belongs now: where the shot is played from, or the own place at the table. */
  place: BilliardsStance;
  /** Seconds since the shot began; undefined for those who watch or are on the way. */
  shotSeconds: number | undefined;
}
interface TableSlot {
  id: string;
  destination: Point;
  rotationY: number;
}
const SETTLED_METRES = 0.12;

/** All tables of the office: what each player has to do at this moment. */
export class BilliardsTables {
  #turns: ReadonlyMap<string, OfficeBilliardsTableTurn> = new Map();
  #slots: ReadonlyMap<string, TableSlot> = new Map();
  #stances: ReadonlyMap<string, readonly BilliardsStance[]> = new Map();

  setSlots(slots: readonly (TableSlot & { capability: string })[]): void {
    const own = slots.filter(({ capability }) => capability === "table.billiards");
    this.#slots = new Map(own.map((slot) => [slot.id, slot]));
    const tables = Map.groupBy(own, ({ id }) => officeBilliardsTableKeyForReservationGroup(id) ?? "");
    this.#stances = new Map([...tables].map(([key, at]) => [key, officeBilliardsTableStances(at)]));
  }

  update(
    players: readonly BilliardsPlayer[],
    nowSeconds: number,
    turnSeconds: number,
  ): ReadonlyMap<string, BilliardsAssignment> {
    const assigned = new Map<string, BilliardsAssignment>();
    const turns = new Map<string, OfficeBilliardsTableTurn>();
    const tables = Map.groupBy(players, ({ slotId }) => officeBilliardsTableKeyForReservationGroup(slotId));
    for (const [key, at] of tables) {
      const stances = key === undefined ? undefined : this.#stances.get(key);
      if (key === undefined || !stances?.length) continue;
      const previous = this.#turns.get(key);
      const stanceAt = (index: number) => stances[index % stances.length]!;
      const shooter = at.find(({ id }) => id === previous?.shooterId);
      const { position } = stanceAt(previous?.stanceIndex ?? 0);
      const turn = officeBilliardsTableTurnNext(previous, {
        playerIds: at.map(({ id }) => id).toSorted(byText),
        nowSeconds,
        turnSeconds,
        shooterSettled:
          shooter !== undefined &&
          !shooter.isWalking &&
          Math.hypot(shooter.x - position.x, shooter.z - position.z) <= SETTLED_METRES,
      });
      turns.set(key, turn);
      for (const { id, slotId } of at) {
        const isShooting = id === turn.shooterId;
        const slot = this.#slots.get(slotId);
        const { shotStartedAtSeconds: since } = turn;
        if (isShooting)
          assigned.set(id, {
            place: stanceAt(turn.stanceIndex),
            shotSeconds: since === null ? undefined : Math.max(0, nowSeconds - since),
          });
        else if (slot)
          assigned.set(id, {
            place: { position: slot.destination, rotationY: slot.rotationY },
            shotSeconds: undefined,
          });
      }
    }
    this.#turns = turns;
    return assigned;
  }
}
