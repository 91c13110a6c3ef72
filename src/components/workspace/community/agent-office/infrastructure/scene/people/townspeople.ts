import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { TownMovementIntent, TownResident } from "../../../activities/movement.ts";
import type { OfficeClock } from "../../../activities/runtime/office-clock.ts";
import type { AnimalFrame } from "../../../animals/animal-life.ts";
import { AnimalLife } from "../../../animals/animal-life.ts";
import type { TownSpatialProjection } from "../../../application/projection.ts";
import { officeCharacterProfileForSelection } from "../../../domain/character-profiles.ts";
import type { Point } from "../../../domain/geometry.ts";
import { stableUnit } from "../../../domain/stable-unit.ts";
import { nearestMeetingRoomIndex } from "../../../domain/surfaces.ts";
import { TOWN_PHONE_REACTION_ICONS, townPhoneReactionIndex, type OfficeZombieFrame } from "../../../domain/zombie.ts";
import { safeOriginsOf } from "../../../layouts/unreachable.ts";
import type { OfficeRenderBudget } from "../../../performance/render-budget.ts";
import { StreetLife } from "../../../street/street-life.ts";
import { Fright } from "../../../walking/fright.ts";
import { GivingWay } from "../../../walking/giving-way.ts";
import { Queueing } from "../../../walking/queueing.ts";
import type { Stance } from "../../../walking/legs.ts";
import type { Town } from "../../../walking/town-keeper.ts";
import { Walkers } from "../../../walking/walkers.ts";
import { AnimalPicture } from "../animal-picture.ts";
import type { SceneAssets } from "../assets.ts";
import { Belts } from "../belts.ts";
import { DispatchEffects } from "../dispatch.ts";
import type { Scene } from "../engine.ts";
import { MOST_LABELS, OfficeLabels, type Surrounded } from "../labels.ts";
import { RestroomPrivacy } from "../restroom-privacy.ts";
import { workstationScreens } from "../screens/kinds.ts";
import { StreetPicture } from "../street-picture.ts";
import { BilliardsPlay } from "./billiards-play.ts";
import { ContactShadows } from "./contact-shadow.ts";
import { Crowd, type FigureFrame } from "./crowd.ts";
import { gymPaces } from "./gym.ts";
import { meetingSpeakers } from "./meetings.ts";
import { clipFor, walkingRate } from "./motions.ts";

type Pixels = { x: number; y: number };
export interface TownspeopleOptions {
  scene: Scene;
  assets: SceneAssets;
  shadows: ShadowGenerator;
  /** Where names are written. */
  labels: HTMLElement;
  canvas: HTMLCanvasElement;
  clock: OfficeClock;
  project(this: void, point: Readonly<Point>): Pixels | undefined;
  /** How far away a place seems. */
  distanceOf(this: void, place: Readonly<Point>): number;
  onArrived(this: void, agentId: string, slotId: string | undefined): void;
  onLeft(this: void, agentId: string): void;
  onWayFailed(this: void, agentId: string, plan: TownMovementIntent): void;
  onAbilities(this: void, abilities: ReadonlyMap<string, readonly string[]>): void;
}
/** One moment of the town. */
export interface TownMoment {
  isReduced: boolean;
  isDark: boolean;
  budget: OfficeRenderBudget;
  /** A cat that comes with an event. */
  stray: AnimalFrame | undefined;
  /** Somebody moves the piece on which this seat is. */
  isAway(this: void, slotId: string | undefined): boolean;
}

/** Until then whoever got a task has left what it did. */
const DISPATCH_NEWS_MS = 20_000;
/** How far above a head its name stands, in metres. */
const [OVER_HEAD, OVER_SCREENS] = [0.12, 0.82];
const screenWork: ReadonlySet<string> = new Set(["desk", "gaming"]);

/** All who move in the picture: agents, passers-by and animals, with their names, and what moves with them. */
export class Townspeople {
  readonly #options: TownspeopleOptions;
  readonly labels: OfficeLabels;
  readonly #crowd: Crowd;
  readonly #contact: ContactShadows;
  readonly #billiards: BilliardsPlay;
  readonly #cars: StreetPicture;
  readonly #belts: Belts;
  readonly #privacy: RestroomPrivacy;
  readonly #dispatches: DispatchEffects;
  readonly #animals = new AnimalLife();
  readonly #animalPicture: AnimalPicture;
  readonly #walkers = new Walkers(null);
  readonly #queueing = new Queueing(this.#walkers);
  readonly #givingWay = new GivingWay();
  readonly #fright = new Fright();
  readonly #labelGaps = new Map<string, number>();
  /** Who has just been given a task, and until when that is news. */
  readonly #dispatched = new Map<string, number>();
  #street: StreetLife | undefined;
  #roomKey = "";
  #visitor: Readonly<OfficeZombieFrame> | undefined;
  #shelters: readonly Point[] = [];
  #town: Town | undefined;
  /** The numbers of workstations by the ids of their seats. */
  #workstations: ReadonlyMap<string, number> = new Map();
  #gymPaces: ReadonlyMap<string, number> = new Map();
  #meetingRoomAt: (z: number) => number = () => 0;
  #isReduced = false;
  residents: ReadonlyMap<string, TownResident> = new Map();
  plans: ReadonlyMap<string, TownMovementIntent> = new Map();

  constructor(options: TownspeopleOptions) {
    const { scene, assets, shadows, labels, onAbilities } = options;
    this.#options = options;
    this.labels = new OfficeLabels(labels);
    this.#crowd = new Crowd(scene, assets, shadows, onAbilities);
    this.#contact = new ContactShadows(scene);
    this.#billiards = new BilliardsPlay(this.#walkers, this.#crowd);
    this.#cars = new StreetPicture(scene, assets, shadows);
    this.#belts = new Belts(scene);
    this.#privacy = new RestroomPrivacy(scene);
    this.#dispatches = new DispatchEffects(scene);
    this.#animalPicture = new AnimalPicture(scene, assets, shadows);
  }

  get #now(): number {
    return this.#options.clock.now();
  }
  get isMoving(): boolean {
    return this.#crowd.isReady && (!this.#isReduced || this.#walkers.isAnybodyWalking);
  }

  setWorld(projection: TownSpatialProjection): void {
    const { room, interactionSlots: slots, spatialObjects } = projection;
    const roomKey = JSON.stringify(room);
    if (roomKey !== this.#roomKey) this.#street = new StreetLife(room);
    this.#roomKey = roomKey;
    this.#meetingRoomAt = (z) => nearestMeetingRoomIndex(z, room);
    this.#animals.setWorld(projection);
    this.#belts.setSlots(slots);
    this.#gymPaces = gymPaces(slots);
    this.#billiards.setSlots(slots);
    this.#workstations = new Map(
      spatialObjects.flatMap(({ workstationSlot: slot }) => (slot ? [[slot.id, slot.index]] : [])),
    );
  }
  /** From now on whoever is new comes in by the door. */
  comeInBy(entrance: Point | undefined): void {
    this.#walkers.entrance = entrance;
  }
  setTown(town: Town | undefined): void {
    this.#town = town;
    this.#animals.setWays(town?.ways?.findWay);
    this.#shelters = town ? safeOriginsOf(town.world.room) : [];
    this.#walkers.door = this.#shelters[0];
    this.#walkers.setWays(town?.ways ?? null, town?.world.interactionSlots ?? [], this.#now);
  }

  /** Settles when all of them can be seen. */
  async setResidents(residents: readonly TownResident[]): Promise<void> {
    this.residents = new Map(residents.map((resident) => [resident.sourceAgentId, resident]));
    this.labels.set(
      new Map(
        residents.map(({ sourceAgentId, name, accent, visualState: state }) => [
          sourceAgentId,
          { name, accent, state },
        ]),
      ),
    );
    await this.#crowd.setFigures(
      new Map([
        ...residents.map(
          ({ sourceAgentId, characterProfileId }) =>
            [sourceAgentId, characterProfileId || officeCharacterProfileForSelection(sourceAgentId)] as const,
        ),
        ...(this.#street?.profiles ?? []).map(({ id, profileId }) => [id, profileId] as const),
      ]),
    );
  }

  setPlans(plans: ReadonlyMap<string, TownMovementIntent>): void {
    this.plans = plans;
    this.#walkers.follow(this.#fright.over(plans), this.#now);
    this.#takeToDesks();
  }
  /** Buttons lie around somebody: it stays among them until they are gone. */
  surround(place: Surrounded | null): void {
    this.labels.surround(place);
    this.#walkers.listener = place?.id;
    this.setPlans(this.plans);
  }
  /** The user has just given somebody a task: it doesn't stroll to its desk. */
  dispatch(agentId: string): void {
    this.#dispatched.set(agentId, this.#now + DISPATCH_NEWS_MS);
    this.#takeToDesks();
  }
  #takeToDesks(): void {
    const now = this.#now;
    for (const [id, until] of this.#dispatched) {
      const plan = this.plans.get(id);
      const resident = this.residents.get(id);
      if (now > until || !resident) this.#dispatched.delete(id);
      else if (plan?.activity === "desk" && plan.phase === "approaching" && id !== this.#walkers.listener) {
        this.#dispatched.delete(id);
        const from = this.#isReduced ? undefined : this.#walkers.hurry(id, now);
        if (from) this.#dispatches.begin(id, from, plan.destination, resident.accent, now / 1000);
      }
    }
  }

  setReducedMotion(isReduced: boolean): void {
    this.#isReduced = isReduced;
    this.#walkers.isInstant = isReduced;
  }
  /** Where shadows are drawn only once, moving ones would stay behind. */
  setShadows(areWanted: boolean): void {
    this.#crowd.setShadows(areWanted);
    this.#cars.setShadows(areWanted);
    this.#animalPicture.setShadows(areWanted);
  }
  setNight(isDark: boolean): void {
    this.#cars.setNight(isDark);
  }

  /** What the screens of all workstations show. */
  get screens(): ReturnType<typeof workstationScreens> {
    return workstationScreens(this.residents.values(), this.plans, (id) => this.#workstations.get(id));
  }

  positionOf(agentId: string): Stance | undefined {
    return this.#walkers.stanceOf(agentId, this.#now);
  }
  /** A point over somebody's feet, in pixels of the canvas: so much of its height, from 0 to 1. */
  onScreen(agentId: string, share: number): Pixels | null {
    const place = this.positionOf(agentId);
    return place ? this.#seen(place, this.#crowd.headOf(agentId) * share) : null;
  }
  #seen({ x, y, z }: Readonly<Point>, up: number): Pixels | null {
    const { canvas, project } = this.#options;
    const seen = project({ x, y: y + up, z });
    if (!seen) return null;
    const isInside =
      seen.x > -80 && seen.x < canvas.clientWidth + 80 && seen.y > -20 && seen.y < canvas.clientHeight + 60;
    return isInside ? seen : null;
  }

  /** The nearest figure whose body, or whose name, lies under the pointer. */
  residentAt(clientX: number, clientY: number): string | undefined {
    const named = this.labels.at(clientX, clientY);
    if (named) return named;
    const { left, top } = this.#options.canvas.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    let [found, least]: [string | undefined, number] = [undefined, 1];
    for (const id of this.residents.keys()) {
      const [feet, head] = [this.onScreen(id, 0), this.onScreen(id, 1)];
      if (!feet || !head) continue;
      const high = Math.max(16, feet.y - head.y);
      const [aside, along] = [
        Math.abs(x - feet.x) / (high * 0.36),
        Math.abs(y - (feet.y + head.y) / 2) / (high * 0.62),
      ];
      const far = Math.max(aside, along);
      if (far < least) [found, least] = [id, far];
    }
    return found;
  }

  /** Everybody is where they are at this moment of the office's time. */
  step(moment: TownMoment): void {
    const { isReduced, isDark, budget } = moment;
    const now = this.#now;
    const seconds = now / 1000;
    this.#report(now);
    this.#dispatches.update(seconds);
    const busy = isReduced ? [] : [...this.plans.values()].filter(({ phase }) => phase === "performing");
    this.#belts.update(new Set(busy.flatMap(({ interactionSlotId: id }) => id ?? [])), seconds);
    const speakers = meetingSpeakers(this.plans, this.#meetingRoomAt, isReduced ? 0 : seconds);
    const { players, balls } = this.#billiards.update(this.plans, now, isReduced);
    const { animals, stances } = this.#places(moment, now);
    const frames = new Map<string, FigureFrame>();
    for (const [id, { visualState: state }] of this.residents) {
      const stance = stances.get(id);
      const plan = this.plans.get(id);
      if (!stance || !plan || moment.isAway(plan.interactionSlotId)) continue;
      const clip = clipFor({
        activity: stance.activity ?? "",
        state,
        isWalking: stance.isWalking,
        isThere: stance.activity !== undefined,
        seconds,
        phase: stableUnit(id),
        isSpeaking: speakers.some(({ agentId }) => agentId === id),
        isRunning: this.#fright.isFleeing(id),
      });
      const { x, y, z, turn, settled } = stance;
      const rate = settled ? this.#gymPaces.get(plan.interactionSlotId ?? "") : walkingRate(clip, stance);
      const distance = this.#options.distanceOf(stance);
      frames.set(id, { x, y, z, turn, clip, distance, rate, scale: this.#dispatches.scaleOf(id), ...players.get(id) });
    }
    this.#privacy.cover(
      [...stances.values()].filter(({ activity, isWalking }) => activity === "restroom" && !isWalking),
    );
    // A picture that stands still is drawn now and then: cars would jump along the road.
    const around = this.#street?.update(isReduced ? 0 : seconds, { isDark, isReduced });
    this.#visitor = around?.visitor;
    this.#cars.draw(around?.cars ?? []);
    for (const { id, profileId: _, ...figure } of around?.figures ?? [])
      frames.set(id, { ...figure, distance: this.#options.distanceOf(figure) });
    this.#crowd.draw(frames, seconds, { budget, isStill: isReduced, loose: balls });
    const standing = [...frames].flatMap(([id, frame]) => (this.#crowd.isSeen(id) ? frame : []));
    this.#contact.place([...standing, ...animals.filter(({ id }) => this.#animalPicture.has(id))]);

    // Where names would hide the office, these would, too.
    const areShown = !isReduced && this.residents.size <= MOST_LABELS;
    const phones = [...stances].filter(([id, { activity }]) => areShown && activity === "phone" && frames.has(id));
    const said = [
      ...speakers.map(({ agentId: id, room, emote: label }) => ({ id, label, sign: `meeting-speaker:${room}` })),
      ...this.#fright.emotes.map((one) => ({ ...one, sign: `${one.id}:zombie` })),
      ...phones.map(([id]) => {
        const icon = townPhoneReactionIndex(seconds, stableUnit(id) * 60);
        return { id, label: TOWN_PHONE_REACTION_ICONS[icon]!, sign: `${id}:phone` };
      }),
    ];
    this.#label(frames, stances, said, around?.emotes ?? []);
  }

  /** Who has arrived, has left or found no way, and who runs from the night's visitor. */
  #report(now: number): void {
    const night = {
      seconds: now / 1000,
      visitor: this.#visitor,
      shelters: this.#shelters,
      placeOf: (id: string) => this.#walkers.stanceOf(id, now),
      isFree: (id: string) => this.residents.get(id)?.visualState === "idle",
    };
    if (this.#fright.update(night, this.plans)) this.#walkers.follow(this.#fright.over(this.plans), now);
    const { onArrived, onLeft, onWayFailed } = this.#options;
    for (const { agentId, plan, isLost } of this.#walkers.arrivals(now)) {
      if (plan.activity === "escape") continue;
      if (isLost) onWayFailed(agentId, plan);
      else if (plan.phase === "leaving") onLeft(agentId);
      else if (plan.phase === "approaching") onArrived(agentId, plan.interactionSlotId);
    }
  }

  /** People wait and step aside for each other, and walk around a cat. */
  #places({ stray, isReduced }: TownMoment, now: number) {
    if (!isReduced) this.#queueing.update(this.plans, now);
    const places = new Map(
      [...this.residents.keys()].flatMap((id) => {
        const stance = this.#walkers.stanceOf(id, now);
        return stance ? [[id, stance]] : [];
      }),
    );
    const animals = this.#animals.update(now / 1000, places.values(), isReduced);
    if (stray) animals.push(stray);
    this.#animalPicture.draw(animals, now / 1000, isReduced);
    for (const animal of animals) places.set(`animal:${animal.id}`, { ...animal, isWalking: false });
    return { animals, stances: this.#givingWay.seen(places, now, this.#town?.ways?.aside) };
  }

  #label(
    frames: ReadonlyMap<string, FigureFrame>,
    stances: ReadonlyMap<string, Stance>,
    said: readonly { id: string; label: string; sign: string }[],
    cries: readonly ({ id: string; label: string } & Point)[],
  ): void {
    this.labels.place(
      new Map(
        [...frames].flatMap(([id, frame]) => {
          if (!this.residents.has(id)) return [];
          const isAtScreens = screenWork.has(stances.get(id)?.activity ?? "");
          const point = this.#seen(frame, this.#crowd.headOf(id) + this.#labelGap(id, isAtScreens));
          return point ? [[id, point]] : [];
        }),
      ),
      new Set(said.map(({ id }) => id)),
    );
    const talk = said.flatMap(({ id, label, sign }) => {
      const at = frames.get(id);
      const point = at ? this.#seen(at, this.#crowd.headOf(id) + OVER_HEAD) : null;
      return point ? [{ id: sign, label, point: this.labels.endOf(id) ?? point }] : [];
    });
    this.labels.say([...talk, ...cries.map(({ id, label, ...place }) => ({ id, label, point: this.#seen(place, 0) }))]);
  }
  /** A name stands over a head, but never before the screens that tell what its agent is at. */
  #labelGap(id: string, isAtScreens: boolean): number {
    const wanted = isAtScreens ? OVER_SCREENS : OVER_HEAD;
    const now = this.#isReduced ? wanted : (this.#labelGaps.get(id) ?? wanted);
    const next = Math.abs(wanted - now) < 0.02 ? wanted : now + (wanted - now) * 0.2;
    this.#labelGaps.set(id, next);
    return next;
  }

  dispose(): void {
    this.labels.dispose();
    this.#crowd.dispose();
    this.#contact.dispose();
    this.#cars.dispose();
    this.#belts.dispose();
    this.#privacy.dispose();
    this.#dispatches.dispose();
    this.#animalPicture.dispose();
  }
}
