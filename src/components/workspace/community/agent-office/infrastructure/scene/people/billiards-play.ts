import type { TownMovementIntent } from "../../../activities/movement.ts";
import type { TownInteractionSlot } from "../../../application/projection.ts";
import type { Walkers } from "../../../walking/walkers.ts";
import { BilliardsTables, officeBilliardsBallTravel, type BilliardsPlayer } from "./billiards.ts";
import type { Crowd, FigureFrame, LooseThing } from "./crowd.ts";

const SHOT = "Billiards Shot";
/** While nobody knows the clip. */
const USUAL_SHOT_SECONDS = 8;
/** Where the ball lies when the cue meets it: so far before the player, so high over the floor. */
const BALL = { ahead: 1.3, up: 0.8 };
/** Without motion a shot is the moment in which one aims. */
const AIMING = 0.45;

/** Sends the players of all billiards tables round, and says what they show. */
export class BilliardsPlay {
  readonly #tables = new BilliardsTables();
  readonly #walkers: Walkers;
  readonly #crowd: Pick<Crowd, "secondsOf">;

  constructor(walkers: Walkers, crowd: Pick<Crowd, "secondsOf">) {
    this.#walkers = walkers;
    this.#crowd = crowd;
  }

  setSlots(slots: readonly TownInteractionSlot[]): void {
    this.#tables.setSlots(slots);
  }

  update(
    plans: ReadonlyMap<string, TownMovementIntent>,
    now: number,
    isReduced: boolean,
  ): { players: ReadonlyMap<string, Partial<FigureFrame>>; balls: readonly LooseThing[] } {
    const at = [...plans].flatMap(([id, { activity, phase, interactionSlotId: slotId }]): BilliardsPlayer[] => {
      const stance = activity === "billiards" && phase === "performing" && this.#walkers.stanceOf(id, now);
      return stance && slotId ? [{ id, slotId, ...stance }] : [];
    });
    const shotSeconds = this.#crowd.secondsOf(SHOT) ?? 0;
    const turnSeconds = shotSeconds > 0.5 ? shotSeconds : USUAL_SHOT_SECONDS;
    const players = new Map<string, Partial<FigureFrame>>();
    const balls: LooseThing[] = [];
    for (const [id, { place, shotSeconds: since }] of this.#tables.update(at, now / 1000, turnSeconds)) {
      const { position, rotationY } = place;
      this.#walkers.stroll(id, position, rotationY, now);
      if (since === undefined) {
        const { isWalking } = this.#walkers.stanceOf(id, now)!;
        players.set(id, { holds: ["resting cue"], ...(isWalking ? {} : { clip: "Cue Resting" }) });
        continue;
      }
      players.set(id, { clip: SHOT, share: isReduced ? AIMING : since / turnSeconds });
      const far = BALL.ahead + officeBilliardsBallTravel(since, turnSeconds, isReduced);
      const { x, y, z } = position;
      balls.push(["cue ball", { x: x + Math.sin(rotationY) * far, y: y + BALL.up, z: z + Math.cos(rotationY) * far }]);
    }
    return { players, balls };
  }
}
