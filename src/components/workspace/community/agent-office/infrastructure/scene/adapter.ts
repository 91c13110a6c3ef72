import type { OfficeActiveEvent } from "../../activities/events.ts";
import type { TownMovementIntent, TownResident } from "../../activities/movement.ts";
import { OfficeClock } from "../../activities/runtime/office-clock.ts";
import { projectTownLayout, type TownSpatialProjection } from "../../application/projection.ts";
import { OFFICE_FLOOR_Y } from "../../domain/dimensions.ts";
import type { Point } from "../../domain/geometry.ts";
import type { OfficeSpatialObject } from "../../domain/spatial-object.ts";
import { officeTimeOfDayFromHour } from "../../domain/time-of-day.ts";
import type { LayoutEditor } from "../../editing/layout-editor.ts";
import { Listeners } from "#shared/listeners.ts";
import {
  officeRenderBudget,
  officeRenderScale,
  officeRenderTier,
  type OfficeRenderBudget,
} from "../../performance/render-budget.ts";
import type { Town } from "../../walking/town-keeper.ts";
import { createTownLight, type TownLight } from "../look/light.ts";
import { SceneAssets } from "./assets.ts";
import type { TownCameraPose } from "./camera/pose.ts";
import { TownCamera, type TownViewCommand } from "./camera/town-camera.ts";
import { Engine, Scene } from "./engine.ts";
import { EventPicture } from "./event-picture.ts";
import { Furnishing } from "./furnishing.ts";
import { Hand } from "./hand.ts";
import type { Surrounded } from "./labels.ts";
import { MOST_LAMPS, type LampHour } from "./night.ts";
import { Pace } from "./pace.ts";
import { Townspeople } from "./people/townspeople.ts";
import { lightsOver, looseOf, planWorld } from "./plan/world.ts";
import { afterQuietTime } from "./quiet-time.ts";
import { RestroomSign } from "./restroom-sign.ts";
import { WholePicture } from "./whole-picture.ts";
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
  /** Where the camera stands at first, in place of the opening picture. */
  view?: TownCameraPose | undefined;
}
/** All that the page wants to be seen. What is the same record as before has nothing new. */
export interface TownView {
  /** Room and furniture; undefined leaves what stands. */
  world: TownSpatialProjection | undefined;
  /** While there is an editor, the picture shows its work, the pointer takes furniture, and the office's time stands still. */
  editor: LayoutEditor | null;
  residents: readonly TownResident[];
  plans: ReadonlyMap<string, TownMovementIntent>;
  event: OfficeActiveEvent | undefined;
  hour: number;
  isReduced: boolean;
  /** Another page is shown: everything stays, nothing moves. */
  isSuspended: boolean;
}

const CONTEXT_PATIENCE_MS = 10_000;
/** An office without a single model is none: the list of agents serves better. */
const MODELS_PATIENCE_MS = 15_000;
const DUSK = 0.1;
/** As many pixels has a metre where grass can't be made out any more. */
const SMALL_BELOW = 18;
/** How high a mouth is, from the feet to the top of the head. */
const MOUTH = 0.88;
/** With fewer shadows than that, only what stands still has one. */
const LEAST_MOVING_SHADOWS = 8;

/**
 * The office in three dimensions, as the page drives it. It owns all that is drawn, until it is disposed. `Pace` decides
 * when, `Hand` is the pointer, `Townspeople` are all who move.
 */
export class TownSceneAdapter {
  readonly #canvas: HTMLCanvasElement;
  readonly #callbacks: TownSceneCallbacks;
  readonly #engine: Engine;
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #light: TownLight;
  readonly #events: EventPicture;
  readonly #sign: RestroomSign;
  readonly #people: Townspeople;
  readonly #pace: Pace;
  readonly #hand: Hand;
  readonly #whole: WholePicture;
  readonly #ending = new AbortController();
  readonly clock: OfficeClock;
  /** Tells whoever lays something over the picture that it may have moved. */
  readonly drawn = new Listeners();
  /** The whole office has been in the picture. */
  isComplete = false;
  #view: Partial<TownView> = {};
  #camera: TownCamera | undefined;
  readonly #firstView: TownCameraPose | undefined;
  #world: StandingWorld | undefined;
  #projection: TownSpatialProjection | undefined;
  #seats: ReadonlySet<string> = new Set();
  #furnishing: Furnishing | undefined;
  #endEditing: (() => void) | undefined;
  #carried: readonly OfficeSpatialObject[] = [];
  #inHand: ReadonlySet<string> = new Set();
  /** Where food is brought, for which a table is cleared. */
  #meal: OfficeActiveEvent["anchor"] | undefined;
  #followed = "";
  #isDark = false;
  #night = 0;
  #hasMovingShadows = true;
  /** How many pixels are drawn for one of the page, and whether the canvas has another size since. */
  #scale = 0;
  #isResized = false;

  constructor({ canvas, labels, callbacks, clock = new OfficeClock(), view }: TownSceneOptions) {
    this.#canvas = canvas;
    this.#firstView = view;
    this.#callbacks = callbacks;
    this.clock = clock;
    this.#engine = new Engine(canvas, true, {
      stencil: false,
      powerPreference: "low-power",
      // It would be the first stop of the whole page, and nothing to see there.
      canvasTabIndex: -1,
    });
    this.#scene = new Scene(this.#engine);
    this.#scene.useRightHandedSystem = true;
    this.#scene.skipPointerMovePicking = true;
    this.#scene.autoClear = true;
    // With other lights than it was made for, the shader of before paints everything black.
    this.#scene.onNewMaterialAddedObservable.add((material) => (material.allowShaderHotSwapping = false));
    this.#whole = new WholePicture(this.#scene);
    this.#pace = new Pace({
      needs: (time, hasChanged) => ({
        isInHand:
          this.#hand.isMoving(time) ||
          this.#camera?.isMoving === true ||
          (hasChanged && this.#furnishing?.isCarrying === true),
        isAlive: this.#furnishing ? this.#furnishing.isFresh : this.#people.isMoving,
        isLoading: !this.#whole.hasAll,
        isUsual: this.isComplete && this.#pace.framesDrawn >= 6,
      }),
      draw: this.#draw,
      onEffort: () => this.#spend(),
      onFailure: (error) => callbacks.onFailure(error),
    });
    const { ask } = this.#pace;
    this.#assets = new SceneAssets(this.#scene);
    this.#light = createTownLight(this.#scene, 40);
    const { shadows } = this.#light;
    this.#people = new Townspeople({
      scene: this.#scene,
      assets: this.#assets,
      shadows,
      labels,
      canvas,
      clock,
      project: (point) => this.project(point),
      distanceOf: (place) => this.#camera?.distanceOf(place) ?? 0,
      onArrived: (id, slot) => callbacks.onArrived(id, slot),
      onLeft: (id) => callbacks.onLeft(id),
      onWayFailed: (id, plan) => callbacks.onWayFailed(id, plan),
      onAbilities: (abilities) => {
        callbacks.onAbilities(abilities);
        ask();
      },
    });
    this.#events = new EventPicture(this.#scene, shadows);
    this.#sign = new RestroomSign(this.#scene);
    const { signal } = this.#ending;
    this.#hand = new Hand({
      canvas,
      signal,
      camera: () => this.#camera,
      furnishing: () => this.#furnishing,
      residentAt: (x, y) => this.#people.residentAt(x, y),
      onSelect: (id) => callbacks.onResidentSelect(id),
      onCommand: (id) => this.askFor(id),
      onHover: (id) => this.setHovered(id ?? null),
      ask,
    });
    this.#setHour(12.25);
    this.#watch(signal);
  }

  /** Which part of room and residents has come, from 0 to 1. */
  get loaded(): number {
    return this.#assets.loaded;
  }
  /** Where the camera stands, if somebody has moved it. */
  get view(): TownCameraPose | undefined {
    return this.#camera ? this.#camera.view : this.#firstView;
  }
  /** Frames that were really drawn. */
  get framesDrawn(): number {
    return this.#pace.framesDrawn;
  }
  get furnishing(): Furnishing | undefined {
    return this.#furnishing;
  }

  /** The one way to change what is seen. */
  show(view: TownView): void {
    if (this.#ending.signal.aborted) return;
    const before = this.#view;
    this.#view = view;
    const { world, editor, residents, plans, event, hour, isReduced, isSuspended } = view;
    if (editor !== (before.editor ?? null)) this.#setEditor(editor);
    if (world && !editor && world !== this.#projection) void this.#setWorld(world);
    if (isReduced !== before.isReduced) this.#setReducedMotion(isReduced);
    if (residents !== before.residents) void this.#setResidents(residents);
    if (plans !== before.plans) this.#setPlans(plans);
    if (event !== before.event) this.setEvent(event);
    if (hour !== before.hour) this.#setHour(hour);
    if (isSuspended !== before.isSuspended) this.setSuspended(isSuspended);
    this.#pace.ask();
  }

  /** Room, furniture and ways together: nobody walks through what one sees. The ways stay their owner's. */
  setTown(town: Town | undefined): void {
    if (this.#ending.signal.aborted) return;
    this.#people.setTown(town);
    if (town && !this.#furnishing) void this.#setWorld(town.world);
    this.#pace.ask();
  }

  /** What stood before stays until the new is there. */
  async #setWorld(projection: TownSpatialProjection): Promise<void> {
    const isSame = projection.sourceKey === this.#projection?.sourceKey;
    this.#projection = projection;
    // Whoever still sits where nothing stands any more isn't seen until they know of it.
    this.#seats = new Set(projection.interactionSlots.map(({ id }) => id));
    if (isSame) return;
    const { room } = projection;
    if (this.isComplete) this.#people.comeInBy(this.#entrance);
    this.#light.setExtent(Math.hypot(room.roomWidth, room.roomDepth) / 2);
    if (this.#camera) this.#camera.setRoom(room);
    else this.#camera = new TownCamera(this.#scene, this.#canvas, room, this.#firstView);
    this.#camera.isReduced = this.#view.isReduced === true;
    this.#sign.setRoom(room);
    this.#people.setWorld(projection);
    const before = this.#world;
    const world = buildWorld(this.#scene, this.#assets, this.#light.shadows, planWorld(projection), () => {
      this.#light.renew();
      this.#pace.ask();
    });
    world.setEditing(Boolean(this.#view.editor));
    world.setHour(this.#lampHour);
    this.#world = world;
    this.#hide();
    this.#furnishing?.show();
    this.#events.setWorld(projection);
    this.#showScreens();
    if (!this.#view.isSuspended) this.#pace.begin();
    this.#pace.ask();
    await world.ready;
    before?.dispose();
    this.#whole.furnished();
    this.#light.renew();
    this.#pace.ask();
  }
  get #entrance(): Point | undefined {
    const { room } = this.#projection ?? {};
    return room && { x: 0, y: OFFICE_FLOOR_Y, z: room.roomDepth / 2 - 0.9 };
  }

  async #setResidents(residents: readonly TownResident[]): Promise<void> {
    const ready = this.#people.setResidents(residents);
    if (this.#camera?.isFollowing && !this.#people.residents.has(this.#followed))
      this.#camera.overview(performance.now());
    this.#showScreens();
    this.#world?.setHour(this.#lampHour);
    this.#spend();
    await ready;
    this.#whole.peopled();
    this.#pace.ask();
  }

  #setPlans(plans: ReadonlyMap<string, TownMovementIntent>): void {
    this.#people.setPlans(plans);
    this.#hide();
    this.#showScreens();
  }
  /** The user has just given somebody a task: it doesn't stroll to its desk. */
  dispatchResidentToDesk(agentId: string): void {
    this.#people.dispatch(agentId);
    this.#pace.ask();
  }

  /** What happens in the office right now. */
  setEvent(event: OfficeActiveEvent | undefined): void {
    this.#events.show(event);
    this.#meal = event?.eventId === "night-snack" ? event.anchor : undefined;
    this.#hide();
    this.#pace.ask();
  }

  #setHour(hour: number): void {
    this.#light.set(hour);
    const { darkMode, nightBlend } = officeTimeOfDayFromHour(hour);
    this.#isDark = darkMode;
    this.#night = nightBlend;
    this.#people.setNight(darkMode);
    this.#whole.relit();
    this.#world?.setHour(this.#lampHour);
    this.#light.renew();
    this.#spend();
  }

  #setReducedMotion(isReduced: boolean): void {
    this.#people.setReducedMotion(isReduced);
    if (this.#camera) this.#camera.isReduced = isReduced;
  }

  setSuspended(isSuspended: boolean): void {
    if (this.#ending.signal.aborted) return;
    this.#view = { ...this.#view, isSuspended };
    if (isSuspended) return this.#pace.rest();
    this.#isResized = true;
    if (this.#camera) this.#pace.begin(true);
  }

  focusResident(agentId: string | null): void {
    const now = performance.now();
    this.#followed = agentId ?? "";
    if (!this.#people.residents.has(this.#followed)) this.#camera?.overview(now);
    else this.#camera?.focus(() => this.positionOf(this.#followed), now);
    this.#pace.ask();
  }
  /** Somebody without a pointer has selected something there. */
  reveal(place: Point, margin: { top: number; bottom: number; aside: number }): void {
    this.#camera?.reveal(place, margin, performance.now());
    this.#pace.ask();
  }
  applyViewCommand(command: TownViewCommand): void {
    this.#camera?.command(command, performance.now());
    this.#pace.ask();
  }

  /** Whose window was used last: its name stands out. */
  setSelected(agentId: string | null): void {
    this.#people.labels.select(agentId);
    this.#pace.ask();
  }
  /** Whose name or row the pointer is on. */
  setHovered(agentId: string | null): void {
    this.#people.labels.hover(agentId);
    this.#pace.ask();
  }
  /** Around whom buttons lie, and where. */
  setSurrounded(place: Surrounded | null): void {
    this.#people.surround(place);
    this.#pace.ask();
  }
  /** Who has said something that nobody has read, or couldn't finish. */
  setNews(endings: ReadonlyMap<string, "done" | "error">): void {
    this.#people.labels.setNews(endings);
    this.#pace.ask();
  }
  /** Where in the picture nothing lies over whom one looks at. */
  setFreeSpot(spot: { x: number; y: number }): void {
    this.#camera?.setFreeSpot(spot, performance.now());
    this.#pace.ask();
  }

  positionOf(agentId: string): Point | undefined {
    return this.#people.positionOf(agentId);
  }
  /** Where somebody speaks, in pixels of the picture; null for who isn't in it. */
  mouthOf(agentId: string): { x: number; y: number } | null {
    return this.#people.onScreen(agentId, MOUTH);
  }
  /** Where a point of the office lies in the picture. */
  project(point: Readonly<Point>): { x: number; y: number } | undefined {
    return this.#camera?.project(point);
  }
  /** What somebody can do is asked for around them, or in the middle while they aren't in the picture. */
  askFor(agentId: string): void {
    const { clientWidth: areaWidth, clientHeight: areaHeight } = this.#canvas;
    const middle = { x: areaWidth / 2, y: areaHeight / 2 };
    this.#callbacks.onResidentCommand({
      agentId,
      ...(this.#people.onScreen(agentId, 0.5) ?? middle),
      areaWidth,
      areaHeight,
    });
  }

  #setEditor(editor: LayoutEditor | null): void {
    this.#endEditing?.();
    this.#endEditing = undefined;
    this.#furnishing?.dispose();
    this.#furnishing = undefined;
    this.#people.labels.setHidden(editor !== null);
    this.#world?.setEditing(editor !== null);
    if (!editor) return this.#camera?.setFurnishing(false, performance.now());
    const { catalog } = editor.office;
    let shown: LayoutEditor["layout"] | undefined;
    const follow = () => {
      if (editor.layout === shown) return;
      shown = editor.layout;
      void this.#setWorld(projectTownLayout({ layout: editor.layout, catalog, room: editor.room }));
    };
    follow();
    this.#camera?.setFurnishing(true, performance.now());
    this.#furnishing = new Furnishing({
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
      ask: this.#pace.ask,
    });
    this.#endEditing = editor.subscribe(follow);
  }
  /** A lamp takes its light along, and so does the table below one. */
  #carryLights(carried: readonly OfficeSpatialObject[]): void {
    if (!carried.length && !this.#carried.length) return;
    this.#carried = carried;
    // Whoever puts it down has a new room in the same moment, with lights of its own. The old one keeps them where they are.
    queueMicrotask(() => {
      if (!this.#projection || this.#ending.signal.aborted) return;
      const { room, spatialObjects } = this.#projection;
      const away = new Map(this.#carried.map((object) => [object.id, object]));
      const known = new Set(spatialObjects.map(({ id }) => id));
      const standing = spatialObjects.map((object) => away.get(object.id) ?? object);
      this.#world?.moveLights(lightsOver(room, [...standing, ...this.#carried.filter(({ id }) => !known.has(id))]));
    });
  }
  /** Whoever lifts the barbell has it in the hands, not on its stand. */
  #hide(): void {
    const lifted = [...this.#people.plans.values()].flatMap(({ activity, phase, interactionSlotId }) => {
      const isLifted = activity === "barbell" && phase === "performing" && interactionSlotId !== undefined;
      return isLifted ? [looseOf(interactionSlotId.slice(0, interactionSlotId.lastIndexOf(":")))] : [];
    });
    const [mealX = Infinity, , mealZ = Infinity] = this.#meal ?? [];
    const cleared = (this.#projection?.spatialObjects ?? [])
      .filter(({ position: [x, , z] }) => Math.hypot(x - mealX, z - mealZ) < 0.5)
      .map(({ id }) => looseOf(id));
    this.#world?.hide(new Set([...this.#inHand, ...lifted, ...cleared]));
  }
  #showScreens(): void {
    this.#world?.screens.show(this.#people.screens);
  }

  get #lampHour(): LampHour {
    // Lamps are lit when dusk begins, and stay as they are while nobody looks.
    const isDark = this.#night > DUSK;
    const { maxRealtimeLocalLights } = this.#budgetWhen({ hidden: false, darkMode: isDark });
    return { night: this.#night, isDark, budget: Math.min(MOST_LAMPS, maxRealtimeLocalLights) };
  }
  #budgetWhen({ hidden, darkMode = this.#isDark }: { hidden: boolean; darkMode?: boolean }): OfficeRenderBudget {
    return officeRenderBudget({
      residentCount: this.#people.residents.size,
      darkMode,
      cameraInteracting: this.#hand.isDragging,
      reducedMotion: this.#view.isReduced === true,
      hidden,
    });
  }
  /** Sharpness and shadows follow the size of the team, the hour, and what the computer can do. */
  #spend(): void {
    const budget = this.#budgetWhen({ hidden: false });
    const { isFull } = this.#pace;
    const scale = officeRenderScale(budget, this.#people.residents.size, this.#isDark, devicePixelRatio);
    // Much larger pixels would save little more, and look like a mistake.
    const wanted = isFull ? scale : Math.min(scale, 0.8);
    this.#isResized ||= Math.abs(wanted - this.#scale) > 0.001;
    this.#scale = wanted;
    const areMoving = isFull && budget.maxRealtimeShadowCasters >= LEAST_MOVING_SHADOWS;
    if (areMoving !== this.#hasMovingShadows) {
      this.#hasMovingShadows = areMoving;
      this.#people.setShadows(areMoving);
      this.#light.setMoving(areMoving);
    }
    this.#pace.ask();
  }

  readonly #draw = (time: number): boolean => {
    this.#step(time);
    if (!this.#whole.canBePainted(time)) return false;
    if (this.#isResized) {
      // A canvas of another size is empty: it gets its picture in the same moment.
      this.#isResized = false;
      this.#engine.setHardwareScalingLevel(1 / this.#scale);
      this.#engine.resize();
      this.#camera?.resize();
    }
    this.#scene.render();
    if (this.#whole.isSeen(time)) this.#canvas.style.opacity = "1";
    this.drawn.tell();
    if (this.#whole.hasAll && !this.isComplete && this.#assets.hasAny) {
      this.isComplete = true;
      this.#people.comeInBy(this.#entrance);
      this.#canvas.dataset["officeSceneReady"] = "true";
    }
    return true;
  };

  #step(time: number): void {
    const seconds = this.clock.now() / 1000;
    const isReduced = this.#view.isReduced === true;
    this.#camera?.step(time);
    if (this.#camera) {
      const { sharpness } = this.#camera;
      this.#assets.detail.see(sharpness);
      this.#world?.setSmall(sharpness > SMALL_BELOW || officeRenderTier(this.#people.residents.size) !== "massive");
      this.#light.setDistance(this.#camera.camera.radius);
    }
    this.#world?.screens.update(seconds, isReduced);
    this.#events.step(seconds, isReduced);
    this.#people.step({
      isReduced,
      isDark: this.#isDark,
      budget: this.#budgetWhen({ hidden: document.hidden }),
      stray: this.#events.cat,
      isAway: (slotId) =>
        slotId !== undefined && (!this.#seats.has(slotId) || this.#furnishing?.isAway(slotId) === true),
    });
  }

  /** What comes from outside: another size, another window, a graphics card that goes and comes back. */
  #watch(signal: AbortSignal): void {
    const { ask } = this.#pace;
    const resizing = new ResizeObserver(() => {
      // Hidden it has no size. Its last picture stays for whoever comes back.
      if (!this.#canvas.clientWidth) return;
      this.#isResized = true;
      ask();
    });
    resizing.observe(this.#canvas);
    const appear = () => {
      this.#pace.forget();
      ask();
    };
    document.addEventListener("visibilitychange", appear, { signal });
    window.addEventListener("focus", ask, { signal });
    const endWait = afterQuietTime(MODELS_PATIENCE_MS, () => {
      if (!this.#assets.hasAny) this.#callbacks.onFailure(new Error("No model has come"));
    });
    let waiting: ReturnType<typeof setTimeout> | undefined;
    this.#engine.onContextLostObservable.add(() => {
      waiting = setTimeout(
        () => this.#callbacks.onFailure(new Error("The graphics context is gone")),
        CONTEXT_PATIENCE_MS,
      );
    });
    this.#engine.onContextRestoredObservable.add(() => {
      clearTimeout(waiting);
      ask();
    });
    const end = () => {
      resizing.disconnect();
      endWait();
      clearTimeout(waiting);
    };
    signal.addEventListener("abort", end, { once: true });
  }

  dispose(): void {
    if (this.#ending.signal.aborted) return;
    this.#ending.abort();
    this.#pace.rest();
    this.#endEditing?.();
    this.#furnishing?.dispose();
    this.#people.dispose();
    this.#events.dispose();
    this.#sign.dispose();
    this.#world?.dispose();
    this.#light.dispose();
    this.#assets.dispose();
    this.#scene.dispose();
    this.#engine.dispose();
  }
}
