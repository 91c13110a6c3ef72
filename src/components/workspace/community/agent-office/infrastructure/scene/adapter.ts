import type { OfficeActiveEvent } from "../../activities/events.ts";
import { AnimalLife } from "../../animals/animal-life.ts";
import type { TownMovementIntent, TownResident } from "../../activities/movement.ts";
import { OfficeClock } from "../../activities/runtime/office-clock.ts";
import type { TownSpatialProjection } from "../../application/projection.ts";
import { officeCharacterProfileForSelection } from "../../domain/character-profiles.ts";
import { OFFICE_FLOOR_Y } from "../../domain/dimensions.ts";
import type { Point } from "../../domain/geometry.ts";
import type { OfficeSpatialObject } from "../../domain/spatial-object.ts";
import { nearestMeetingRoomIndex } from "../../domain/surfaces.ts";
import { officeTimeOfDayFromHour } from "../../domain/time-of-day.ts";
import { stableUnit } from "../../domain/stable-unit.ts";
import { TOWN_PHONE_REACTION_ICONS, townPhoneReactionIndex, type OfficeZombieFrame } from "../../domain/zombie.ts";
import type { LayoutEditor } from "../../editing/layout-editor.ts";
import { Listeners } from "#src/utils/listeners.ts";
import { officeRenderBudget, officeRenderQuality, type OfficeRenderBudget } from "../../performance/render-budget.ts";
import { StreetLife } from "../../street/street-life.ts";
import { safeOriginsOf } from "../../layouts/unreachable.ts";
import { Fright } from "../../walking/fright.ts";
import { GivingWay } from "../../walking/giving-way.ts";
import type { Town } from "../../walking/town-keeper.ts";
import { Walkers } from "../../walking/walkers.ts";
import { createTownLight, type TownLight } from "../look/light.ts";
import { AnimalPicture } from "./animal-picture.ts";
import { SceneAssets } from "./assets.ts";
import { Belts } from "./belts.ts";
import { TownCamera, type TownViewCommand } from "./camera/town-camera.ts";
import { Engine, Scene } from "./engine.ts";
import { DispatchEffects } from "./dispatch.ts";
import { EventPicture } from "./event-picture.ts";
import { Furnishing } from "./furnishing.ts";
import { frameInterval, meanCost, SLOW_MS } from "./frames.ts";
import { MOST_LABELS, OfficeLabels } from "./labels.ts";
import { MOST_LAMPS, type LampHour } from "./night.ts";
import { BilliardsPlay } from "./people/billiards-play.ts";
import { Crowd, type FigureFrame } from "./people/crowd.ts";
import { gymPaces } from "./people/gym.ts";
import { meetingSpeakers } from "./people/meetings.ts";
import { clipFor, walkingRate } from "./people/motions.ts";
import { lightsOver, looseOf, planWorld } from "./plan/world.ts";
import { workstationScreens } from "./screens/kinds.ts";
import { RestroomPrivacy } from "./restroom-privacy.ts";
import { RestroomSign } from "./restroom-sign.ts";
import { StreetPicture } from "./street-picture.ts";
import { buildWorld, type StandingWorld } from "./world.ts";

/** Where a figure was asked for, in pixels of the picture. */
export interface TownResidentCommand {
  agentId: string;
  x: number;
  y: number;
  areaWidth: number;
  areaHeight: number;
}
export interface TownSceneCallbacks {
  onResidentSelect(agentId: string): void;
  onResidentCommand(request: TownResidentCommand): void;
  onArrived(agentId: string, slotId: string | undefined): void;
  onLeft(agentId: string): void;
  /** No way leads where the plan wants it. */
  onWayFailed(agentId: string, plan: TownMovementIntent): void;
  /** What each agent's figure can do, as far as that is known; always all of them. */
  onAbilities(abilities: ReadonlyMap<string, readonly string[]>): void;
  /** The picture can't be shown, now or any more. */
  onFailure(error: unknown): void;
}
export interface TownSceneOptions {
  canvas: HTMLCanvasElement;
  labels: HTMLElement;
  callbacks: TownSceneCallbacks;
  /** Shared with whoever decides what the figures do. */
  clock?: OfficeClock;
}

const FAILING_MS = 3000;
/** Until then whoever got a task has left what it did. */
const DISPATCH_NEWS_MS = 20_000;
/** Behind the loading sign a picture now and then is enough, and at first none: the models have the time. */
const WHILE_LOADING_MS = 1500;
const COMPILING_MS = 20_000;
/** Until then nobody sees a town without its office. Later the loading sign goes, ready or not. */
const HALF_BUILT_MS = 25_000;
const REPORT_MS = 60_000;
const CONTEXT_PATIENCE_MS = 10_000;
/** An office without a single model is none: the list of agents serves better. */
const MODELS_PATIENCE_MS = 15_000;
const DRAG_PIXELS = 4;
const DUSK = 0.1;
/** How far above a head its name stands, in metres. */
const [OVER_HEAD, OVER_SCREENS] = [0.12, 0.82];
const screenWork: ReadonlySet<string> = new Set(["desk", "gaming"]);
/** So long a wheel still turns after each of its steps. */
const WHEEL_MS = 120;

/** The office in three dimensions, as the page drives it. It owns all that is drawn, until it is disposed. */
export class TownSceneAdapter {
  readonly #canvas: HTMLCanvasElement;
  readonly #callbacks: TownSceneCallbacks;
  readonly #engine: Engine;
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #light: TownLight;
  readonly #labels: OfficeLabels;
  readonly #crowd: Crowd;
  readonly #billiards: BilliardsPlay;
  readonly #cars: StreetPicture;
  readonly #events: EventPicture;
  readonly #belts: Belts;
  readonly #privacy: RestroomPrivacy;
  readonly #sign: RestroomSign;
  readonly #animals = new AnimalLife();
  readonly #animalPicture: AnimalPicture;
  #street: StreetLife | undefined;
  readonly #walkers = new Walkers(null);
  readonly #givingWay = new GivingWay();
  readonly #fright = new Fright();
  #visitor: Readonly<OfficeZombieFrame> | undefined;
  #shelters: readonly Point[] = [];
  readonly #dispatches: DispatchEffects;
  /** Who has just been given a task, and until when that is news. */
  readonly #dispatched = new Map<string, number>();
  readonly #listening = new AbortController();
  readonly #resizing: ResizeObserver;
  readonly clock: OfficeClock;
  #camera: TownCamera | undefined;
  #entrance: Point | undefined;
  #world: StandingWorld | undefined;
  #worldKey = "";
  #roomKey = "";
  #furnishing: Furnishing | undefined;
  /** Tells whoever lays something over the picture that it may have moved. */
  readonly drawn = new Listeners<[]>();
  #town: Town | undefined;
  /** The numbers of workstations by the ids of their seats. */
  #workstations: ReadonlyMap<string, number> = new Map();
  #gymPaces: ReadonlyMap<string, number> = new Map();
  #meetingRoomAt: (z: number) => number = () => 0;
  #residents: ReadonlyMap<string, TownResident> = new Map();
  #plans: ReadonlyMap<string, TownMovementIntent> = new Map();
  #isDark = false;
  #night = 0;
  #isReduced = false;
  #isSuspended = false;
  #isDisposed = false;
  #hasChanged = true;
  #drag: { button: number; x: number; y: number; moved: boolean } | undefined;
  #frame = 0;
  readonly #madeAt = performance.now();
  #drawnAt = performance.now();
  #drawnWellAt = 0;
  /** When a frame was begun whose end nobody has seen yet. */
  #begunAt: number | undefined;
  #cost = 0;
  #lastCost = 0;
  #isSlow = false;
  #reported = new Map<string, number>();
  /** Which part of room and residents has come, from 0 to 1. */
  get loaded(): number {
    return this.#assets.loaded;
  }
  /** The whole office has been in the picture. */
  isComplete = false;
  #isFurnished = false;
  #isPeopled = false;
  #isPainted = false;
  /** Each number of lights has shaders of its own. */
  #lightsPainted = 0;
  /** Frames that were really drawn. */
  framesDrawn = 0;

  constructor({ canvas, labels, callbacks, clock = new OfficeClock() }: TownSceneOptions) {
    this.#canvas = canvas;
    this.#callbacks = callbacks;
    this.clock = clock;
    this.#engine = new Engine(canvas, true, { stencil: false, powerPreference: "low-power" });
    this.#scene = new Scene(this.#engine);
    this.#scene.useRightHandedSystem = true;
    this.#scene.skipPointerMovePicking = true;
    this.#scene.autoClear = true;
    // With other lights than it was made for, the shader of before paints everything black.
    this.#scene.onNewMaterialAddedObservable.add((material) => (material.allowShaderHotSwapping = false));
    this.#assets = new SceneAssets(this.#scene);
    this.#light = createTownLight(this.#scene, 40);
    this.#labels = new OfficeLabels(labels);
    this.#crowd = new Crowd(this.#scene, this.#assets, this.#light.shadows, (abilities) => {
      callbacks.onAbilities(abilities);
      this.#ask();
    });
    this.#billiards = new BilliardsPlay(this.#walkers, this.#crowd);
    this.#cars = new StreetPicture(this.#scene, this.#assets, this.#light.shadows);
    this.#events = new EventPicture(this.#scene, this.#light.shadows);
    this.#belts = new Belts(this.#scene);
    this.#privacy = new RestroomPrivacy(this.#scene);
    this.#sign = new RestroomSign(this.#scene);
    this.#dispatches = new DispatchEffects(this.#scene);
    this.#animalPicture = new AnimalPicture(this.#scene, this.#assets, this.#light.shadows);
    this.setHour(12.25);
    this.#resizing = new ResizeObserver(() => {
      // Hidden it has no size. Its last picture stays for whoever comes back.
      if (!canvas.clientWidth) return;
      this.#engine.resize();
      this.#camera?.resize();
      this.#ask();
    });
    this.#resizing.observe(canvas);
    this.#listen();
  }

  /** Room and furniture. What stood before stays until the new is there. */
  async setWorld(projection: TownSpatialProjection): Promise<void> {
    const { room, sourceKey } = projection;
    if (sourceKey === this.#worldKey) return;
    this.#projection = projection;
    this.#worldKey = sourceKey;
    this.#entrance = { x: 0, y: OFFICE_FLOOR_Y, z: room.roomDepth / 2 - 0.9 };
    if (this.isComplete) this.#walkers.entrance = this.#entrance;
    this.#light.setExtent(Math.hypot(room.roomWidth, room.roomDepth) / 2);
    if (this.#camera) this.#camera.setRoom(room);
    else this.#camera = new TownCamera(this.#scene, this.#canvas, room);
    this.#camera.isReduced = this.#isReduced;
    const roomKey = JSON.stringify(room);
    if (roomKey !== this.#roomKey) this.#street = new StreetLife(room);
    this.#roomKey = roomKey;
    this.#sign.setRoom(room);
    this.#meetingRoomAt = (z) => nearestMeetingRoomIndex(z, room);
    const before = this.#world;
    const world = buildWorld(this.#scene, this.#assets, this.#light.shadows, planWorld(projection), () => {
      this.#light.shadows.getShadowMap()?.resetRefreshCounter();
      this.#ask();
    });
    world.setHour(this.#lampHour);
    this.#world = world;
    this.#hide();
    this.#furnishing?.show();
    this.#events.setWorld(projection);
    this.#animals.setWorld(projection);
    this.#belts.setSlots(projection.interactionSlots);
    this.#gymPaces = gymPaces(projection.interactionSlots);
    this.#billiards.setSlots(projection.interactionSlots);
    this.#workstations = new Map(
      projection.spatialObjects.flatMap(({ workstationSlot: slot }) => (slot ? [[slot.id, slot.index]] : [])),
    );
    this.#showScreens();
    this.#ask();
    await world.ready;
    before?.dispose();
    this.#isFurnished = true;
    this.#isPainted = false;
    this.#light.shadows.getShadowMap()?.resetRefreshCounter();
    this.#ask();
  }

  /** Room, furniture and ways together: nobody walks through what one sees. The ways stay their owner's. */
  setTown(town: Town | undefined): void {
    this.#town = town;
    if (this.#isDisposed) return;
    this.#animals.setWays(town?.ways?.findWay);
    this.#shelters = town ? safeOriginsOf(town.world.room) : [];
    this.#walkers.door = this.#shelters[0];
    this.#walkers.setWays(town?.ways ?? null, town?.world.interactionSlots ?? [], this.clock.now());
    if (town && !this.#furnishing) void this.setWorld(town.world);
    this.#ask();
  }

  async setResidents(residents: readonly TownResident[]): Promise<void> {
    this.#residents = new Map(residents.map((resident) => [resident.sourceAgentId, resident]));
    this.#labels.set(
      new Map(
        residents.map(({ sourceAgentId, name, accent, visualState: state }) => [
          sourceAgentId,
          { name, accent, state },
        ]),
      ),
    );
    if (this.#camera?.isFollowing && !this.#residents.has(this.#followed)) this.#camera.overview(performance.now());
    this.#showScreens();
    this.#world?.setHour(this.#lampHour);
    this.#scale();
    this.#ask();
    await this.#crowd.setFigures(
      new Map([
        ...residents.map(
          ({ sourceAgentId, characterProfileId }) =>
            [sourceAgentId, characterProfileId || officeCharacterProfileForSelection(sourceAgentId)] as const,
        ),
        ...(this.#street?.profiles ?? []).map(({ id, profileId }) => [id, profileId] as const),
      ]),
    );
    this.#isPeopled = true;
    this.#isPainted = false;
    this.#ask();
  }

  setPlans(plans: ReadonlyMap<string, TownMovementIntent>): void {
    this.#plans = plans;
    this.#walkers.follow(this.#fright.over(plans), this.clock.now());
    this.#takeToDesks();
    this.#hide();
    this.#showScreens();
    this.#ask();
  }

  /** The user has just given somebody a task: it doesn't stroll to its desk. */
  dispatchResidentToDesk(agentId: string): void {
    this.#dispatched.set(agentId, this.clock.now() + DISPATCH_NEWS_MS);
    this.#takeToDesks();
  }
  #takeToDesks(): void {
    const now = this.clock.now();
    for (const [id, until] of this.#dispatched) {
      const plan = this.#plans.get(id);
      const resident = this.#residents.get(id);
      if (now > until || !resident) this.#dispatched.delete(id);
      else if (plan?.activity === "desk" && plan.phase === "approaching") {
        this.#dispatched.delete(id);
        const from = this.#isReduced ? undefined : this.#walkers.hurry(id, now);
        if (from) this.#dispatches.begin(id, from, plan.destination, resident.accent, now / 1000);
        this.#ask();
      }
    }
  }

  /** What happens in the office right now. */
  setEvent(event: OfficeActiveEvent | undefined): void {
    this.#events.show(event);
    this.#meal = event?.eventId === "night-snack" ? event.anchor : undefined;
    this.#hide();
    this.#ask();
  }

  setHour(hour: number): void {
    this.#light.set(hour);
    const { darkMode, nightBlend } = officeTimeOfDayFromHour(hour);
    this.#isDark = darkMode;
    this.#night = nightBlend;
    this.#cars.setNight(darkMode);
    this.#isPainted = false;
    this.#world?.setHour(this.#lampHour);
    this.#light.shadows.getShadowMap()?.resetRefreshCounter();
    this.#scale();
    this.#ask();
  }

  setReducedMotion(isReduced: boolean): void {
    this.#isReduced = isReduced;
    this.#walkers.isInstant = isReduced;
    if (this.#camera) this.#camera.isReduced = isReduced;
    this.#ask();
  }

  #followed = "";
  focusResident(agentId: string | null): void {
    const now = performance.now();
    this.#followed = agentId ?? "";
    if (!this.#residents.has(this.#followed)) this.#camera?.overview(now);
    else this.#camera?.focus(() => this.#walkers.stanceOf(this.#followed, this.clock.now()), now);
    this.#ask();
  }

  applyViewCommand(command: TownViewCommand): void {
    this.#camera?.command(command, performance.now());
    this.#ask();
  }

  /** Another page is shown: everything stays, nothing moves. */
  setSuspended(isSuspended: boolean): void {
    if (this.#isDisposed || this.#isSuspended === isSuspended) return;
    this.#isSuspended = isSuspended;
    if (isSuspended) {
      cancelAnimationFrame(this.#frame);
      this.#frame = 0;
      // The time away isn't what the last frame took.
      this.#begunAt = undefined;
      return;
    }
    this.#engine.resize();
    // Where drawing is slow, it takes a breath between two frames: not before the first one that somebody comes back for.
    this.#drawnAt = -Infinity;
    this.#ask();
  }

  /** While there is an editor, the pointer takes furniture, and the office's time stands still. */
  setEditor(editor: LayoutEditor | null): void {
    this.#furnishing?.dispose();
    this.#furnishing = editor
      ? new Furnishing({
          scene: this.#scene,
          assets: this.#assets,
          shadows: this.#light.shadows,
          editor,
          sightAt: (x, y) => this.#camera?.sightAt(x, y),
          hide: (ids) => {
            this.#inHand = ids;
            this.#hide();
          },
          night: () => this.#night,
          carry: (objects) => this.#carryLights(objects),
          ask: () => this.#ask(),
        })
      : undefined;
    this.#labels.setHidden(editor !== null);
    this.#ask();
  }
  #projection: TownSpatialProjection | undefined;
  #carried: readonly OfficeSpatialObject[] = [];
  /** A lamp takes its light along, and so does the table below one. */
  #carryLights(carried: readonly OfficeSpatialObject[]): void {
    if (!carried.length && !this.#carried.length) return;
    this.#carried = carried;
    // Whoever puts it down has a new room in the same moment, with lights of its own. The old one keeps them where they are.
    queueMicrotask(() => {
      if (!this.#projection || this.#isDisposed) return;
      const { room, spatialObjects } = this.#projection;
      const away = new Map(this.#carried.map((object) => [object.id, object]));
      const known = new Set(spatialObjects.map(({ id }) => id));
      const standing = spatialObjects.map((object) => away.get(object.id) ?? object);
      this.#world?.moveLights(lightsOver(room, [...standing, ...this.#carried.filter(({ id }) => !known.has(id))]));
    });
  }
  #inHand: ReadonlySet<string> = new Set();
  /** Where food is brought, for which a table is cleared. */
  #meal: OfficeActiveEvent["anchor"] | undefined;
  /** Whoever lifts the barbell has it in the hands, not on its stand. */
  #hide(): void {
    const lifted = [...this.#plans.values()].flatMap(({ activity, phase, interactionSlotId }) => {
      const isLifted = activity === "barbell" && phase === "performing" && interactionSlotId !== undefined;
      return isLifted ? [looseOf(interactionSlotId.slice(0, interactionSlotId.lastIndexOf(":")))] : [];
    });
    const [mealX = Infinity, , mealZ = Infinity] = this.#meal ?? [];
    const cleared = (this.#projection?.spatialObjects ?? [])
      .filter(({ position: [x, , z] }) => Math.hypot(x - mealX, z - mealZ) < 0.5)
      .map(({ id }) => looseOf(id));
    this.#world?.hide(new Set([...this.#inHand, ...lifted, ...cleared]));
  }
  get furnishing(): Furnishing | undefined {
    return this.#furnishing;
  }
  /** Where a point of the office lies in the picture. */
  project(point: Readonly<Point>): { x: number; y: number } | undefined {
    return this.#camera?.project(point);
  }

  /** Whose window was used last: its name stands out. */
  setSelected(agentId: string | null): void {
    this.#labels.select(agentId);
  }

  #command(agentId: string): void {
    const place = this.positionOf(agentId);
    const at = place && this.#onScreen(place, this.#crowd.headOf(agentId) / 2);
    if (!at) return;
    const { clientWidth: areaWidth, clientHeight: areaHeight } = this.#canvas;
    this.#callbacks.onResidentCommand({ agentId, ...at, areaWidth, areaHeight });
  }

  positionOf(agentId: string): Point | undefined {
    return this.#walkers.stanceOf(agentId, this.clock.now());
  }

  /** The point above a resident's head, in pixels of the canvas. */
  residentScreenPosition(agentId: string): { x: number; y: number } | null {
    const place = this.positionOf(agentId);
    return place ? this.#onScreen(place, this.#crowd.headOf(agentId)) : null;
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    cancelAnimationFrame(this.#frame);
    this.#listening.abort();
    this.#resizing.disconnect();
    this.#furnishing?.dispose();
    this.#labels.dispose();
    this.#crowd.dispose();
    this.#cars.dispose();
    this.#events.dispose();
    this.#belts.dispose();
    this.#privacy.dispose();
    this.#sign.dispose();
    this.#dispatches.dispose();
    this.#animalPicture.dispose();
    this.#world?.dispose();
    this.#light.dispose();
    this.#assets.dispose();
    this.#scene.dispose();
    this.#engine.dispose();
  }

  #showScreens(): void {
    const shown = workstationScreens(this.#residents.values(), this.#plans, (id) => this.#workstations.get(id));
    this.#world?.screens.show(shown);
  }

  get #lampHour(): LampHour {
    // Lamps are lit when dusk begins, and stay as they are while nobody looks.
    const isDark = this.#night > DUSK;
    const { maxRealtimeLocalLights } = this.#budgetWhen({ hidden: false, darkMode: isDark });
    return { night: this.#night, isDark, budget: Math.min(MOST_LAMPS, maxRealtimeLocalLights) };
  }
  #budgetWhen({ hidden, darkMode = this.#isDark }: { hidden: boolean; darkMode?: boolean }): OfficeRenderBudget {
    return officeRenderBudget({
      residentCount: this.#residents.size,
      darkMode,
      cameraInteracting: this.#drag?.moved === true,
      reducedMotion: this.#isReduced,
      hidden,
    });
  }

  #scale(): void {
    const quality = officeRenderQuality(this.#residents.size, this.#isDark, devicePixelRatio);
    // Much larger pixels would save little more, and look like a mistake.
    this.#engine.setHardwareScalingLevel(Math.max(this.#isSlow ? 1.25 : 0, 1 / quality));
  }

  /** Something is new: the next frame shows it. */
  #ask(): void {
    this.#hasChanged = true;
    const canDraw = this.#camera !== undefined && !this.#isSuspended && !this.#isDisposed;
    if (!this.#frame && canDraw) this.#frame = requestAnimationFrame(this.#run);
  }

  readonly #run = (time: number): void => {
    this.#frame = 0;
    if (this.#begunAt !== undefined) this.#learnCost(performance.now() - this.#begunAt);
    const interval = frameInterval({
      cost: this.#cost,
      isDragging: this.#isInHand(time),
      isAlive: this.#furnishing
        ? this.#furnishing.isFresh
        : this.#crowd.isReady && (!this.#isReduced || this.#walkers.isAnybodyWalking),
      hasChanged: this.#hasChanged,
      hasFocus: document.hasFocus(),
      isHidden: document.hidden,
    });
    if (interval === Infinity) return;
    // A frame that comes a moment early is better than one that waits for the next.
    const isLoading = !this.#isFurnished || !this.#isPeopled;
    const wait = isLoading ? Math.max(interval, WHILE_LOADING_MS, 4 * this.#lastCost) : interval;
    if (time - this.#drawnAt >= wait - 4) {
      this.#drawnAt = time;
      this.#hasChanged = false;
      this.#begunAt = performance.now();
      this.#draw(time);
    }
    if (!this.#frame && !this.#isSuspended && !this.#isDisposed) this.#frame = requestAnimationFrame(this.#run);
  };

  /** Somebody moves the picture or a piece in it: that has to follow at once. */
  #isInHand(time: number): boolean {
    if (this.#drag?.moved || this.#camera?.isMoving || time - this.#wheeledAt < WHEEL_MS) return true;
    return this.#hasChanged && this.#furnishing?.isCarrying === true;
  }
  #wheeledAt = -Infinity;

  #learnCost(latest: number): void {
    this.#begunAt = undefined;
    // A single long one was the computer's sleep, or somebody else's work.
    const usual = Math.min(latest, this.#lastCost);
    this.#lastCost = latest;
    // The first frames also prepare everything.
    if (this.framesDrawn < 6 || !this.isComplete) return;
    this.#cost = meanCost(this.#cost, usual);
    if (this.#isSlow || this.#cost < SLOW_MS) return;
    this.#isSlow = true;
    // A canvas of another size is empty until the next frame.
    this.#hasChanged = true;
    this.#scale();
    this.#light.shadows.getShadowMap()!.refreshRate = 0;
    this.#crowd.setShadows(false);
    this.#cars.withoutShadows();
    this.#animalPicture.withoutShadows();
  }

  #draw(time: number): void {
    try {
      this.#step(time);
      const hasAll = this.#isFurnished && this.#isPeopled;
      if (this.#lightsPainted !== this.#scene.lights.length) this.#isPainted = false;
      this.#lightsPainted = this.#scene.lights.length;
      if (hasAll && !this.#isPainted && !this.#canBePainted(time)) return;
      this.#scene.render();
      this.framesDrawn++;
      if (hasAll || time - this.#madeAt > HALF_BUILT_MS) this.#canvas.style.opacity = "1";
      this.#drawnWellAt = time;
      this.drawn.tell();
      if (hasAll && !this.isComplete && this.#assets.hasAny) {
        this.isComplete = true;
        this.#walkers.entrance = this.#entrance;
        this.#canvas.dataset["officeSceneReady"] = "true";
      }
    } catch (error) {
      this.#report(error, time);
    }
  }

  #compilingSince: number | undefined;
  /**
   * What isn't compiled yet is left out of a picture without a word: rather none for a moment than one with holes. The
   * engine itself would also wait for a model that may never come.
   */
  #canBePainted(time: number): boolean {
    this.#hasChanged = true;
    this.#compilingSince ??= time;
    // Each is asked, for the question also begins the work.
    const missing = this.#scene.meshes.filter((mesh) => mesh.isEnabled() && !mesh.isReady(true));
    this.#isPainted = !missing.length || time - this.#compilingSince > COMPILING_MS;
    if (this.#isPainted) this.#compilingSince = undefined;
    return this.#isPainted;
  }

  /** A frame that fails once is nothing. Who fails all the time is told once a minute, and then given up. */
  #report(error: unknown, time: number): void {
    const message = String(error);
    if (time - (this.#reported.get(message) ?? -Infinity) >= REPORT_MS) {
      this.#reported.set(message, time);
      console.warn("[agent-office] a frame failed:", error);
    }
    const isFirst = this.framesDrawn === 0;
    if (!isFirst && time - this.#drawnWellAt < FAILING_MS) return;
    this.setSuspended(true);
    this.#callbacks.onFailure(error);
  }

  #step(time: number): void {
    const now = this.clock.now();
    const placeOf = (id: string) => this.#walkers.stanceOf(id, now);
    const isFree = (id: string) => this.#residents.get(id)?.visualState === "idle";
    const night = { seconds: now / 1000, visitor: this.#visitor, shelters: this.#shelters, placeOf, isFree };
    if (this.#fright.update(night, this.#plans)) this.#walkers.follow(this.#fright.over(this.#plans), now);
    for (const { agentId, plan, isLost } of this.#walkers.arrivals(now)) {
      if (plan.activity === "escape") continue;
      if (isLost) this.#callbacks.onWayFailed(agentId, plan);
      else if (plan.phase === "leaving") this.#callbacks.onLeft(agentId);
      else if (plan.phase === "approaching") this.#callbacks.onArrived(agentId, plan.interactionSlotId);
    }
    this.#camera?.step(time);
    if (this.#camera) {
      this.#assets.detail.see(this.#camera.sharpness);
      this.#light.setDistance(this.#camera.camera.radius);
    }
    this.#world?.screens.update(now / 1000, this.#isReduced);
    this.#events.step(now / 1000, this.#isReduced);
    this.#dispatches.update(now / 1000);
    const busy = this.#isReduced ? [] : [...this.#plans.values()].filter(({ phase }) => phase === "performing");
    this.#belts.update(new Set(busy.flatMap(({ interactionSlotId: id }) => id ?? [])), now / 1000);
    const speakers = meetingSpeakers(this.#plans, this.#meetingRoomAt, this.#isReduced ? 0 : now / 1000);
    const { players, balls } = this.#billiards.update(this.#plans, now, this.#isReduced);
    const frames = new Map<string, FigureFrame>();
    const places = new Map(
      [...this.#residents.keys()].flatMap((id) => {
        const stance = this.#walkers.stanceOf(id, now);
        return stance ? [[id, stance]] : [];
      }),
    );
    const stray = this.#events.cat;
    const animals = this.#animals.update(now / 1000, places.values(), this.#isReduced);
    if (stray) animals.push(stray);
    this.#animalPicture.draw(animals, now / 1000, this.#isReduced);
    // People step aside for each other, and around a cat.
    for (const animal of animals) places.set(`animal:${animal.id}`, { ...animal, isWalking: false });
    const stances = this.#givingWay.seen(places, now, this.#town?.ways?.aside);
    for (const [id, { visualState: state }] of this.#residents) {
      const stance = stances.get(id);
      const plan = this.#plans.get(id);
      if (!stance || !plan || this.#furnishing?.isAway(plan.interactionSlotId)) continue;
      const clip = clipFor({
        activity: stance.activity ?? "",
        state,
        isWalking: stance.isWalking,
        isThere: stance.activity !== undefined,
        seconds: now / 1000,
        phase: stableUnit(id),
        isSpeaking: speakers.some(({ agentId }) => agentId === id),
        isRunning: this.#fright.isFleeing(id),
      });
      const distance = this.#camera?.distanceOf(stance) ?? 0;
      const { x, y, z, turn, settled } = stance;
      const rate = settled ? this.#gymPaces.get(plan.interactionSlotId ?? "") : walkingRate(clip, stance);
      const scale = this.#dispatches.scaleOf(id);
      frames.set(id, { x, y, z, turn, clip, distance, rate, scale, ...players.get(id) });
    }
    const isResting = ({ activity, isWalking }: { activity?: string | undefined; isWalking: boolean }) =>
      activity === "restroom" && !isWalking;
    this.#privacy.cover([...stances.values()].filter(isResting));
    const around = this.#street?.update(now / 1000, { isDark: this.#isDark, isReduced: this.#isReduced });
    this.#visitor = around?.visitor;
    this.#cars.draw(around?.cars ?? []);
    for (const animal of animals) frames.set(`animal:${animal.id}`, { ...animal, distance: 0 });
    for (const { id, profileId: _, ...figure } of around?.figures ?? [])
      frames.set(id, { ...figure, distance: this.#camera?.distanceOf(figure) ?? 0 });
    this.#crowd.draw(frames, now / 1000, {
      budget: this.#budgetWhen({ hidden: document.hidden }),
      isStill: this.#isReduced,
      loose: balls,
    });
    // Where names would hide the office, these would, too.
    const areShown = !this.#isReduced && this.#residents.size <= MOST_LABELS;
    const phones = [...stances].filter(([id, { activity }]) => areShown && activity === "phone" && frames.has(id));
    const said = [
      ...speakers.map(({ agentId: id, room, emote: label }) => ({ id, label, sign: `meeting-speaker:${room}` })),
      ...this.#fright.emotes.map((one) => ({ ...one, sign: `${one.id}:zombie` })),
      ...phones.map(([id]) => {
        const icon = townPhoneReactionIndex(now / 1000, stableUnit(id) * 60);
        return { id, label: TOWN_PHONE_REACTION_ICONS[icon]!, sign: `${id}:phone` };
      }),
    ];
    this.#labels.place(
      new Map(
        [...frames].flatMap(([id, frame]) => {
          const isAtScreens = screenWork.has(stances.get(id)?.activity ?? "");
          const point = this.#onScreen(frame, this.#crowd.headOf(id) + this.#labelGap(id, isAtScreens));
          return point ? [[id, point]] : [];
        }),
      ),
      new Set(said.map(({ id }) => id)),
    );
    const talk = said.flatMap(({ id, label, sign }) => {
      const at = frames.get(id);
      const point = at ? this.#onScreen(at, this.#crowd.headOf(id) + 0.12) : null;
      return point ? [{ id: sign, label, point: this.#labels.endOf(id) ?? point }] : [];
    });
    const cries = around?.emotes ?? [];
    this.#labels.say([
      ...talk,
      ...cries.map(({ id, label, ...place }) => ({ id, label, point: this.#onScreen(place, 0) })),
    ]);
  }

  readonly #labelGaps = new Map<string, number>();
  /** A name stands over a head, but never before the screens that tell what its agent is at. */
  #labelGap(id: string, isAtScreens: boolean): number {
    const wanted = isAtScreens ? OVER_SCREENS : OVER_HEAD;
    const now = this.#isReduced ? wanted : (this.#labelGaps.get(id) ?? wanted);
    const next = Math.abs(wanted - now) < 0.02 ? wanted : now + (wanted - now) * 0.2;
    this.#labelGaps.set(id, next);
    return next;
  }

  #onScreen({ x, y, z }: Point, up: number): { x: number; y: number } | null {
    const seen = this.#camera?.project({ x, y: y + up, z });
    if (!seen) return null;
    const isInside =
      seen.x > -80 && seen.x < this.#canvas.clientWidth + 80 && seen.y > -20 && seen.y < this.#canvas.clientHeight + 60;
    return isInside ? seen : null;
  }

  /** The nearest figure whose body, or whose name, lies under the pointer. */
  #residentAt(clientX: number, clientY: number): string | undefined {
    const named = this.#labels.at(clientX, clientY);
    if (named) return named;
    const { left, top } = this.#canvas.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    let [found, least]: [string | undefined, number] = [undefined, 1];
    for (const id of this.#residents.keys()) {
      const place = this.positionOf(id);
      const [feet, head] = place ? [this.#onScreen(place, 0), this.#onScreen(place, this.#crowd.headOf(id))] : [];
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

  #listen(): void {
    const { signal } = this.#listening;
    const canvas = this.#canvas;
    canvas.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
    canvas.addEventListener(
      "pointerdown",
      (event) => {
        const { button, clientX: x, clientY: y, pointerId } = event;
        canvas.setPointerCapture(pointerId);
        if (this.#furnishing?.down(event, event.offsetX, event.offsetY)) return;
        this.#drag = { button, x, y, moved: false };
      },
      { signal },
    );
    canvas.addEventListener(
      "pointermove",
      (event) => {
        const { clientX, clientY } = event;
        const drag = this.#drag;
        if (!drag) return this.#furnishing?.move(event, event.offsetX, event.offsetY);
        const [dx, dy] = [clientX - drag.x, clientY - drag.y];
        if (!drag.moved && Math.hypot(dx, dy) < DRAG_PIXELS) return;
        Object.assign(drag, { moved: true, x: clientX, y: clientY });
        if (drag.button === 1) this.#camera?.orbit(dx, dy);
        else if (drag.button === 2) this.#camera?.pan(dx, dy);
        this.#ask();
      },
      { signal },
    );
    const release = (event: PointerEvent) => {
      const drag = this.#drag;
      this.#drag = undefined;
      if (this.#furnishing) return this.#furnishing.up(event, event.offsetX, event.offsetY);
      if (!drag || drag.moved || event.type !== "pointerup" || drag.button === 1) return;
      const agentId = this.#residentAt(event.clientX, event.clientY);
      if (agentId === undefined) return;
      if (drag.button === 0) this.#callbacks.onResidentSelect(agentId);
      else this.#command(agentId);
    };
    canvas.addEventListener("pointerup", release, { signal });
    canvas.addEventListener("pointercancel", release, { signal });
    canvas.addEventListener(
      "wheel",
      (event) => {
        event.preventDefault();
        const pixels = event.deltaMode === 1 ? event.deltaY * 16 : event.deltaY;
        this.#camera?.zoom(pixels * (event.ctrlKey ? 0.01 : 0.0016));
        this.#wheeledAt = performance.now();
        this.#ask();
      },
      { signal, passive: false },
    );
    canvas.addEventListener(
      "dragover",
      (event) => {
        if (this.#furnishing?.carryTo(event.offsetX, event.offsetY)) event.preventDefault();
      },
      { signal },
    );
    canvas.addEventListener(
      "drop",
      (event) => {
        event.preventDefault();
        this.#furnishing?.drop(event.offsetX, event.offsetY);
      },
      { signal },
    );
    const letGo = () => {
      this.#drag = undefined;
      this.#furnishing?.letGo();
    };
    canvas.addEventListener("lostpointercapture", letGo, { signal });
    window.addEventListener("blur", letGo, { signal });
    const appear = () => {
      this.#begunAt = undefined;
      this.#ask();
    };
    document.addEventListener("visibilitychange", appear, { signal });
    window.addEventListener("focus", () => this.#ask(), { signal });
    const models = setTimeout(() => {
      if (!this.#assets.hasAny) this.#callbacks.onFailure(new Error("No model has come"));
    }, MODELS_PATIENCE_MS);
    signal.addEventListener("abort", () => clearTimeout(models), { once: true });
    let waiting: ReturnType<typeof setTimeout> | undefined;
    this.#engine.onContextLostObservable.add(() => {
      waiting = setTimeout(
        () => this.#callbacks.onFailure(new Error("The graphics context is gone")),
        CONTEXT_PATIENCE_MS,
      );
    });
    this.#engine.onContextRestoredObservable.add(() => {
      clearTimeout(waiting);
      this.#ask();
    });
    signal.addEventListener("abort", () => clearTimeout(waiting), { once: true });
  }
}
