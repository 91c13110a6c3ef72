import { CLIP_METRES_PER_SECOND } from "../domain/dimensions.ts";
import { headingOf, normalizeTownRotation } from "../domain/geometry.ts";
import { officeExteriorLayout, type OfficeExteriorLayout, type OfficeRoomLayout } from "../domain/room-layout.ts";
import { officeRoadLoopFrame, officeRoadOpenPathLayout } from "../domain/street.ts";
import {
  OFFICE_ZOMBIE_CAR_EMOTE,
  OFFICE_ZOMBIE_EMOTE,
  OFFICE_ZOMBIE_EVENT,
  officeCarZombieReactionFrame,
  officePedestrianZombieReactionFrame,
  officeZombieWalkAnimationTime,
  updateOfficeZombieEncounterReaction,
  updateOfficeZombieRuntime,
  type OfficeZombieEncounterRuntime,
  type OfficeZombieFrame,
  type OfficeZombieRuntime,
} from "../domain/zombie.ts";
import {
  INCIDENT_SECONDS,
  officeTrafficIncidentShouldStart,
  pedestrianFrame,
  phaseTiming,
  vehicleFrame,
} from "./incident.ts";
import {
  CLIP_PACE,
  createOfficeAmbientPedestrianSpecs,
  officeAmbientPedestrianFrame,
  passExtent,
  type AmbientPedestrianSpec,
} from "./passers-by.ts";

export type CarModel = "car-hatch" | "car-van" | "car-cab";
export interface StreetCar {
  id: string;
  model: CarModel;
  x: number;
  z: number;
  turn: number;
  /** From 0 to 1. */
  braking: number;
}
export interface StreetFigure {
  id: string;
  profileId: string;
  x: number;
  y: number;
  z: number;
  turn: number;
  clip: string;
  /** How far through its clip it is, where that follows what happens and not the clock. */
  share?: number | undefined;
  rate?: number | undefined;
}
export interface StreetEmote {
  id: string;
  label: string;
  x: number;
  y: number;
  z: number;
}
export interface StreetFrame {
  cars: readonly StreetCar[];
  figures: readonly StreetFigure[];
  emotes: readonly StreetEmote[];
  /** Where the night's visitor is, while it may frighten anybody. */
  visitor: Readonly<OfficeZombieFrame> | undefined;
}

interface Car {
  id: string;
  model: CarModel;
  phase: number;
  direction: 1 | -1;
  /** It left its place on the road, and comes back where nobody sees it. */
  isWaiting: boolean;
  encounter: OfficeZombieEncounterRuntime;
  /** When it took fright. */
  frightenedAt: number;
}
interface Pedestrian {
  spec: AmbientPedestrianSpec;
  encounter: OfficeZombieEncounterRuntime;
  origin: { x: number; z: number; turn: number };
  /** Hidden until a later pass than this one. */
  awayInCycle: number | null;
}
interface Incident {
  id: string;
  startedAt: number;
  car: Car;
  pedestrian: Pedestrian;
  at: { x: number; z: number };
  turn: number;
  /** Towards the middle of the road, seen from the pavement. */
  across: 1 | -1;
  crossingDistance: number;
}

const CAR_SPEED = 4;
const LANE = -1.5;
const CAR_MEETS = 6;
/** From the pavement to the middle of the road it's four metres already. */
const PEDESTRIAN_MEETS = 5;
const CHECK_EVERY = 5;
const CLEANUP_SECONDS = 6;
const AHEAD = 5.2;
const DRIVES_ON = 10.45;
/** So far along the pavement somebody runs away from it. */
const NEAR_INCIDENT = 5;
const [CAR_REACTION, PEDESTRIAN_REACTION] = [5.2, 4.4];
/** How fast somebody runs away, and how far as long as the fright lasts. */
const FLEE_SPEED = 3.8;
const LAST_OF_FRIGHT = PEDESTRIAN_REACTION - 0.001;
const FRIGHT_METRES = officePedestrianZombieReactionFrame(LAST_OF_FRIGHT).fleeDistance;
const { abs, cos, max, min, sin } = Math;
const stranger = (): OfficeZombieEncounterRuntime => ({ cycle: -1, completedCycle: -1, startedAtSeconds: null });

/** What goes on around the office. Places follow from the time alone, so a page that slept goes on without a jump. */
export class StreetLife {
  readonly #exterior: OfficeExteriorLayout;
  readonly #cars: readonly Car[];
  readonly #pedestrians: readonly Pedestrian[];
  readonly #corridor: { length: number; centerX: number; roadZ: number; pavementZ: number };
  readonly #random: () => number;
  readonly #zombie: OfficeZombieRuntime = { nightStartedAt: null, frame: {} as OfficeZombieFrame };
  #zombieClock = 0;
  #lastSeconds: number | null = null;
  #wasZombieActive = false;
  #cleanUntil = 0;
  #incident: Incident | undefined;
  #recovering: Incident | undefined;
  #checkedAt = 0;
  #lastIncidentMs: number | null = null;

  constructor(room: OfficeRoomLayout, seed = "street", random: () => number = Math.random) {
    this.#random = random;
    this.#exterior = officeExteriorLayout(room);
    const path = officeRoadOpenPathLayout(this.#exterior);
    this.#corridor = {
      length: path.frontHorizontalLength,
      centerX: (path.leftEndX + path.tangentX) / 2,
      roadZ: path.frontZ,
      pavementZ: this.#exterior.sidewalkCenterZ,
    };
    const car = (id: string, model: CarModel, phase: number, direction: 1 | -1): Car => ({
      id,
      model,
      phase,
      direction,
      isWaiting: false,
      encounter: stranger(),
      frightenedAt: 0,
    });
    this.#cars = [
      car("car-0", "car-hatch", 0.1, 1),
      car("car-1", "car-van", 0.6, 1),
      car("car-2", "car-cab", 0.3, -1),
      car("car-3", "car-hatch", 0.8, -1),
    ];
    this.#pedestrians = createOfficeAmbientPedestrianSpecs(seed).map((spec) => ({
      spec,
      encounter: stranger(),
      origin: { x: 0, z: 0, turn: 0 },
      awayInCycle: null,
    }));
  }

  /** Everybody who may turn up, so that their bodies can be there in time. */
  get profiles(): { id: string; profileId: string }[] {
    return [
      ...this.#pedestrians.map(({ spec: { id, profileId } }) => ({ id, profileId })),
      { id: "zombie", profileId: "zombie" },
    ];
  }

  update(seconds: number, { isDark, isReduced }: { isDark: boolean; isReduced: boolean }): StreetFrame {
    const emotes: StreetEmote[] = [];
    const figures: StreetFigure[] = [];
    const zombie = isReduced ? undefined : this.#advanceZombie(seconds, isDark, figures, emotes);
    const isBusy = zombie !== undefined && this.#isZombieBusy(seconds, zombie);
    if (!isReduced && !isBusy) this.#maybeBegin(seconds, isDark);
    const incident = this.#advanceIncident(seconds, figures, emotes);
    const cars = this.#cars.flatMap((car) =>
      incident?.car === car ? [incident.placed] : (this.#drive(car, seconds, zombie, emotes) ?? []),
    );
    for (const pedestrian of this.#pedestrians)
      if (incident?.pedestrian !== pedestrian) this.#walk(pedestrian, seconds, zombie, figures, emotes);
    if (this.#recovering && !this.#recovering.car.isWaiting && this.#recovering.pedestrian.awayInCycle === null)
      this.#recovering = undefined;
    return { cars, figures, emotes, visitor: zombie };
  }

  #regular({ phase, direction }: Car, seconds: number) {
    const { x, z, rotationY, progress } = officeRoadLoopFrame(
      this.#exterior,
      phase,
      seconds,
      CAR_SPEED,
      direction,
      LANE,
    );
    return { x, z, turn: rotationY, progress };
  }

  /** The way that it came, from where it took fright: also round a bend, and out of the picture where the road begins. */
  #wayBack(car: Car, distance: number) {
    const driven = this.#regular(car, car.frightenedAt).progress * officeRoadOpenPathLayout(this.#exterior).totalLength;
    // Exactly at the road's beginning is its end.
    const onRoad = min(distance, max(0, driven - 0.01));
    const { x, z, turn } = this.#regular(car, car.frightenedAt - onRoad / CAR_SPEED);
    const beyond = distance - onRoad;
    return { x: x - sin(turn) * beyond, z: z - cos(turn) * beyond, turn };
  }

  #drive(car: Car, seconds: number, zombie: OfficeZombieFrame | undefined, emotes: StreetEmote[]) {
    const { id, model, encounter } = car;
    const regular = this.#regular(car, seconds);
    // At the beginning of its way it is out of the picture.
    if (car.isWaiting && !(zombie?.active === true) && regular.progress < 0.015) car.isWaiting = false;
    if (car.isWaiting) return undefined;
    if (zombie) {
      const wasAfraid = encounter.startedAtSeconds !== null;
      const met = updateOfficeZombieEncounterReaction(encounter, zombie, regular, CAR_MEETS, seconds, CAR_REACTION);
      if (met.justStarted) car.frightenedAt = seconds;
      if (met.active) {
        const { shakeX, fleeDistance, turnProgress, emote } = officeCarZombieReactionFrame(met.elapsedSeconds);
        const back = this.#wayBack(car, fleeDistance);
        const [x, z] = [back.x + shakeX, back.z];
        if (emote) emotes.push({ id: `${id}:zombie`, label: OFFICE_ZOMBIE_CAR_EMOTE, x, y: 1.86, z });
        return { id, model, x, z, turn: back.turn + turnProgress * Math.PI, braking: 0 };
      }
      if (wasAfraid) {
        car.isWaiting = true;
        return undefined;
      }
    }
    return { id, model, x: regular.x, z: regular.z, turn: regular.turn, braking: 0 };
  }

  #walk(
    pedestrian: Pedestrian,
    seconds: number,
    zombie: OfficeZombieFrame | undefined,
    figures: StreetFigure[],
    emotes: StreetEmote[],
  ): void {
    const { spec, encounter } = pedestrian;
    const { length, centerX, pavementZ } = this.#corridor;
    const pass = officeAmbientPedestrianFrame(spec, length, seconds);
    if (pedestrian.awayInCycle !== null && pass.cycle > pedestrian.awayInCycle) pedestrian.awayInCycle = null;
    if (pedestrian.awayInCycle !== null) return;
    const own = { x: centerX + pass.x, z: pavementZ + spec.laneOffsetZ, turn: headingOf(pass.direction, 0) };
    const clip = spec.mode === "run" ? "Running" : "Walking";
    const show = ({ x, z, turn }: typeof own, shown = clip, rate = spec.playbackRate * CLIP_PACE[spec.mode]) =>
      figures.push({ id: spec.id, profileId: spec.profileId, x, y: 0, z, turn, clip: shown, rate });
    if (zombie) {
      const wasAfraid = encounter.startedAtSeconds !== null;
      const place = pass.active ? own : { x: Infinity, z: Infinity };
      const { origin: from } = pedestrian;
      // It runs until it is out of sight, however long its fright lasts.
      const home = passExtent(length) + sin(from.turn) * (from.x - centerX);
      const lasts = max(PEDESTRIAN_REACTION, PEDESTRIAN_REACTION + (home - FRIGHT_METRES) / FLEE_SPEED);
      const met = updateOfficeZombieEncounterReaction(encounter, zombie, place, PEDESTRIAN_MEETS, seconds, lasts);
      if (met.justStarted) pedestrian.origin = own;
      if (met.active) {
        const { origin } = pedestrian;
        const calm = max(0, met.elapsedSeconds - LAST_OF_FRIGHT);
        const frame = officePedestrianZombieReactionFrame(met.elapsedSeconds - calm);
        const { shakeX, turnProgress, phase } = frame;
        const fleeDistance = frame.fleeDistance + calm * FLEE_SPEED;
        const emote = calm ? null : frame.emote;
        const x = origin.x + shakeX - sin(origin.turn) * fleeDistance;
        const z = origin.z - cos(origin.turn) * fleeDistance;
        if (emote) emotes.push({ id: `${spec.id}:zombie`, label: emote, x, y: 2.12, z });
        const isFleeing = phase === "fleeing";
        const at = { x, z, turn: origin.turn + turnProgress * Math.PI };
        if (abs(x - centerX) <= passExtent(length))
          show(at, isFleeing ? "Running" : "Standing", isFleeing ? FLEE_SPEED / CLIP_METRES_PER_SECOND.Running : 1);
        return;
      }
      if (wasAfraid) {
        pedestrian.awayInCycle = pass.cycle;
        return;
      }
    }
    if (pass.active) show(own);
  }

  /** Its time stands still while something else happens on the road. */
  #advanceZombie(seconds: number, isDark: boolean, figures: StreetFigure[], emotes: StreetEmote[]): OfficeZombieFrame {
    const isHeld = this.#lastSeconds === null || this.#incident !== undefined || this.#recovering !== undefined;
    if (!isHeld) this.#zombieClock += max(0, seconds - this.#lastSeconds!);
    this.#lastSeconds = seconds;
    const { length, centerX, roadZ } = this.#corridor;
    const clock = this.#zombieClock;
    const frame = updateOfficeZombieRuntime(this.#zombie, OFFICE_ZOMBIE_EVENT, length, clock, isDark, centerX, roadZ);
    if (frame.active) {
      const { worldX: x, worldZ: z, direction, progress, cycle } = frame;
      const share = officeZombieWalkAnimationTime(progress, length, 1);
      const turn = headingOf(direction, 0);
      figures.push({ id: "zombie", profileId: "zombie", x, y: 0, z, turn, clip: "Zombie March", share });
      emotes.push({ id: `zombie:${cycle}`, label: frame.emote ?? OFFICE_ZOMBIE_EMOTE, x, y: 2.16, z });
    }
    return frame;
  }

  #isZombieBusy(seconds: number, { active }: OfficeZombieFrame): boolean {
    if (this.#wasZombieActive && !active) this.#cleanUntil = seconds + CLEANUP_SECONDS;
    this.#wasZombieActive = active;
    return (
      active ||
      seconds < this.#cleanUntil ||
      this.#cars.some(({ isWaiting, encounter }) => isWaiting || encounter.startedAtSeconds !== null) ||
      this.#pedestrians.some(
        ({ awayInCycle, encounter }) => awayInCycle !== null || encounter.startedAtSeconds !== null,
      )
    );
  }

  #maybeBegin(seconds: number, darkMode: boolean): void {
    if (this.#incident || this.#recovering || seconds - this.#checkedAt < CHECK_EVERY) return;
    this.#checkedAt = seconds;
    const shouldStart = officeTrafficIncidentShouldStart({
      enabled: true,
      darkMode,
      nightOnly: false,
      lowFrequency: false,
      nowMs: seconds * 1000,
      lastTriggeredAtMs: this.#lastIncidentMs,
      randomUnit: this.#random(),
    });
    if (!shouldStart) return;
    const { length, centerX, roadZ, pavementZ } = this.#corridor;
    const ahead = (car: Car) => {
      const { x, z, turn } = this.#regular(car, seconds);
      return { x: x + sin(turn) * AHEAD, z: z + cos(turn) * AHEAD, turn };
    };
    const car = this.#cars.find((one) => {
      const { z } = this.#regular(one, seconds);
      return (
        !one.isWaiting &&
        abs(z - roadZ) <= this.#exterior.roadWidth / 2 &&
        abs(ahead(one).x - centerX) <= length / 2 - 1.5 &&
        // It goes straight on until it has recovered, and in a bend that would lead it into the others.
        abs(cos(ahead(one).turn)) < 0.01 &&
        ahead(one).x + sin(ahead(one).turn) * DRIVES_ON <= centerX + length / 2 &&
        // Only the near lane: on the far one it would have to cross before the others.
        abs(ahead(one).z - pavementZ) < abs(roadZ - pavementZ)
      );
    });
    const pedestrian = this.#pedestrians.find(
      ({ spec, awayInCycle }) => awayInCycle === null && !officeAmbientPedestrianFrame(spec, length, seconds).active,
    );
    if (!car || !pedestrian) return;
    const { x, z, turn } = ahead(car);
    if (this.#pedestrians.some((other) => other !== pedestrian && this.#comesBy(other, x, seconds))) return;
    this.#lastIncidentMs = seconds * 1000;
    this.#incident = {
      id: `street-incident-${Math.floor(seconds * 1000)}`,
      startedAt: seconds,
      car,
      pedestrian,
      at: { x, z },
      turn,
      across: z >= pavementZ ? 1 : -1,
      crossingDistance: max(2.8, abs(z - pavementZ)),
    };
  }

  /** Whether somebody would walk over whoever lies there. */
  #comesBy({ spec }: Pedestrian, x: number, seconds: number): boolean {
    const { length, centerX } = this.#corridor;
    for (let later = 0; later <= INCIDENT_SECONDS; later += 0.5) {
      const pass = officeAmbientPedestrianFrame(spec, length, seconds + later);
      if (pass.active && abs(centerX + pass.x - x) < NEAR_INCIDENT) return true;
    }
    return false;
  }

  #advanceIncident(seconds: number, figures: StreetFigure[], emotes: StreetEmote[]) {
    const incident = this.#incident;
    if (!incident) return undefined;
    const { id, car, pedestrian, at, turn, across, crossingDistance, startedAt } = incident;
    const { phase, phaseProgress } = phaseTiming((seconds - startedAt) * 1000);
    if (phase === "done") {
      car.isWaiting = true;
      const { spec } = pedestrian;
      pedestrian.awayInCycle = officeAmbientPedestrianFrame(spec, this.#corridor.length, seconds).cycle;
      this.#recovering = incident;
      this.#incident = undefined;
      return undefined;
    }
    const [dx, dz] = [sin(turn), cos(turn)];
    const vehicle = vehicleFrame(phase, phaseProgress, seconds);
    const place = {
      x: at.x + dx * vehicle.distance + dz * vehicle.shakeX,
      z: at.z + dz * vehicle.distance - dx * vehicle.shakeX,
    };
    if (vehicle.emote) emotes.push({ id: `${id}:vehicle`, label: vehicle.emote, ...place, y: 1.86 });
    const person = pedestrianFrame(phase, phaseProgress, crossingDistance);
    const own = { x: at.x + dx * person.along, y: person.up, z: at.z + across * person.across };
    const { id: personId, profileId } = pedestrian.spec;
    const intoRoad = headingOf(0, across);
    figures.push({
      id: personId,
      profileId,
      ...own,
      turn: intoRoad + normalizeTownRotation(turn + Math.PI - intoRoad) * person.turned,
      clip: person.clip,
      rate: person.rate,
      share: person.share,
    });
    if (person.emote) emotes.push({ id: `${id}:pedestrian`, label: person.emote, ...own, y: own.y + 2.12 });
    const placed: StreetCar = { id: car.id, model: car.model, ...place, turn, braking: vehicle.brakeIntensity };
    return { car, pedestrian, placed };
  }
}
