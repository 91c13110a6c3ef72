import { FreeCamera } from "@babylonjs/core/Cameras/freeCamera.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import { OFFICE_DESK_GEOMETRY } from "../domain/dimensions.ts";
import type { OfficeAgentState } from "../domain/office-agent.ts";
import type { OfficeZoneLight } from "../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { officeZoneRugStyleId } from "../domain/surfaces.ts";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { SceneAssets } from "../infrastructure/scene/assets.ts";
import { instancedCopies } from "../infrastructure/scene/copies.ts";
import { Engine, Matrix, Mesh, Scene, Vector3, VertexData } from "../infrastructure/scene/engine.ts";
import { frameInterval, meanCost } from "../infrastructure/scene/frames.ts";
import { Crowd } from "../infrastructure/scene/people/crowd.ts";
import { clipFor } from "../infrastructure/scene/people/motions.ts";
import { planFloor, planRug } from "../infrastructure/scene/plan/ground.ts";
import { planPieces } from "../infrastructure/scene/plan/world.ts";
import { SolidBuilder, type Solid, type SolidMesh } from "../infrastructure/scene/plan/solids.ts";
import { screensOf } from "../infrastructure/scene/screens/kinds.ts";
import { buildWorld, paintedMesh, tune, type StandingWorld } from "../infrastructure/scene/world.ts";
import { createTownLight } from "../infrastructure/look/light.ts";
import { officeRenderBudget } from "../performance/render-budget.ts";
import { advanceAtDesk, beginAtDesk, lampOf, stanceAtDesk, type AtDesk } from "./at-desk.ts";

export interface PresenceInputs {
  agentId: string;
  characterProfileId: string;
  state: OfficeAgentState;
  toolName?: string | undefined;
  accent: string;
  hour: number;
  reducedMotion: boolean;
  startSeated: boolean;
  isPaused: boolean;
}
interface View {
  canvas: HTMLCanvasElement;
  inputs: PresenceInputs;
  figure: AtDesk;
  isDrawn: boolean;
}

const TOO_SLOW_MS = 200;
const CHAIR = "models/agent-office/furniture/workstation-chair.glb";
/** So much of the office is in the picture, in metres. */
const FLOOR = 26;
const carpet = {
  id: "presence-carpet",
  styleId: officeZoneRugStyleId("work"),
  position: { x: 0, y: 0, z: -0.4 },
  rotationY: 0,
  width: 5.25,
  depth: 4.5,
};
const LAMP = { x: 1.02, z: 0.18, y: OFFICE_DESK_GEOMETRY.surfaceY };
const desk: OfficeSpatialObject = {
  id: "presence-station-desk",
  kind: "station-desk",
  zone: "work",
  position: [0, 0, 0],
  rotationY: Math.PI,
  scale: [1, 1, 1],
  model: "workstation-desk",
  footprint: { width: OFFICE_DESK_GEOMETRY.width, depth: OFFICE_DESK_GEOMETRY.depth },
  workstationSlot: { id: "presence", index: 0 },
};
const ceiling: OfficeZoneLight = {
  id: "work",
  position: [0, 3, -0.6],
  color: "#FFE3BA",
  intensity: 9,
  distance: 9,
  glowRadius: 0,
};
const budget = officeRenderBudget({
  residentCount: 1,
  darkMode: false,
  cameraInteracting: false,
  reducedMotion: false,
  hidden: false,
});

/** One desk and whoever sits at it, from near. One engine draws it into all canvases that show it, each with its own agent. */
export class SharedPresence {
  readonly #engine: Engine;
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #light: ReturnType<typeof createTownLight>;
  readonly #camera: FreeCamera;
  readonly #crowd: Crowd;
  readonly #world: StandingWorld;
  readonly #lens: StandardMaterial;
  readonly #views = new Set<View>();
  #chair: Mesh[] = [];
  #hour = -1;
  #isAsked = false;
  #drawnAt = -Infinity;
  #cost = 0;
  /** Frames with everything in them: the first ones also prepare it. */
  #framesDrawn = 0;

  constructor() {
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width: 16, height: 16 });
    this.#engine = new Engine(canvas, true, {
      alpha: true,
      stencil: false,
      powerPreference: "low-power",
      canvasTabIndex: -1,
    });
    this.#engine.onContextRestoredObservable.add(() => this.#again());
    const scene = new Scene(this.#engine);
    this.#scene = scene;
    scene.useRightHandedSystem = true;
    scene.skipPointerMovePicking = true;
    this.#assets = new SceneAssets(scene);
    this.#camera = new FreeCamera("presence-camera", new Vector3(-1.9, 2, 0.85), scene);
    Object.assign(this.#camera, { minZ: 0.08, maxZ: 40 });
    this.#light = createTownLight(scene, 40, 16);
    this.#light.shadows.getLight().shadowEnabled = false;
    scene.fogMode = Scene.FOGMODE_NONE;
    scene.imageProcessingConfiguration.vignetteEnabled = false;
    const floor = new SolidBuilder();
    planFloor(floor, FLOOR, FLOOR);
    planRug(floor, carpet);
    const plan = {
      ...planPieces([desk]),
      lit: nothing,
      lawn: nothing,
      ground: floor.mesh,
      rugSpans: new Map(),
      sun: [],
      floor: [FLOOR, FLOOR] as const,
      streetLamps: [],
      lights: [ceiling],
      lamps: [],
    };
    this.#world = buildWorld(scene, this.#assets, this.#light.shadows, plan, () => this.#again());
    contactShadow(scene);
    this.#lens = lamp(scene);
    this.#crowd = new Crowd(scene, this.#assets, this.#light.shadows, () => this.#again());
    void this.#stand();
  }

  /** Shows an agent in a canvas until `end` is called. */
  add(canvas: HTMLCanvasElement, inputs: PresenceInputs): { set(inputs: PresenceInputs): void; end(): void } {
    const isSeated = inputs.startSeated || inputs.reducedMotion;
    const view: View = { canvas, inputs, figure: beginAtDesk(isSeated), isDrawn: false };
    this.#views.add(view);
    this.#meet();
    return {
      set: (next) => {
        if (next.agentId !== view.inputs.agentId) view.figure = beginAtDesk(next.startSeated || next.reducedMotion);
        Object.assign(view, { inputs: next, isDrawn: false });
        this.#meet();
      },
      end: () => void this.#views.delete(view),
    };
  }

  #meet(): void {
    const figures = [...this.#views].map(({ inputs: { agentId, characterProfileId } }) => [
      agentId,
      characterProfileId,
    ]);
    void this.#crowd.setFigures(new Map(figures as [string, string][])).then(() => this.#again());
    this.#ask();
  }
  /** What was drawn isn't the last word: something has come. */
  #again(): void {
    for (const view of this.#views) view.isDrawn = false;
    this.#ask();
  }
  /** Runs only while somebody sees something move. */
  #ask(): void {
    if (!this.#isAsked) requestAnimationFrame(this.#run);
    this.#isAsked = true;
  }

  async #stand(): Promise<void> {
    const container = await this.#assets.load(CHAIR);
    const matrices = new Float32Array(16);
    if (container) {
      const options = { name: "presence-chair", matrices, isStatic: false };
      this.#chair = instancedCopies(container, this.#assets, options, tune);
    } else {
      const boxes = new SolidBuilder();
      boxes.add(plainChair, { x: 0, y: 0, z: 0 });
      const mesh = paintedMesh(this.#scene, "presence-chair", boxes.mesh, 0.88);
      mesh.thinInstanceSetBuffer("matrix", matrices, 16, false);
      this.#chair = [mesh];
    }
    await this.#world.ready;
    this.#again();
  }

  readonly #run = (time: number): void => {
    this.#isAsked = false;
    const seen = [...this.#views].filter(({ inputs }) => !inputs.isPaused);
    const hasChanged = seen.some(({ inputs, isDrawn }) => !isDrawn || !inputs.reducedMotion);
    if (!hasChanged) return;
    this.#ask();
    const wait = frameInterval({
      // A small picture leaves time enough for the rest of the page.
      cost: this.#cost / 2,
      isDragging: false,
      isAlive: true,
      hasChanged,
      hasFocus: document.hasFocus(),
      isHidden: document.hidden,
    });
    if (time - this.#drawnAt < wait - 4) return;
    const seconds = (time - this.#drawnAt) / 1000;
    this.#drawnAt = time;
    const begun = performance.now();
    try {
      for (const view of seen) this.#show(view, time, seconds);
    } catch (error) {
      // What fails once fails at each frame: the picture stays as it is.
      console.warn("[agent-office] the small view of an agent has failed:", error);
      this.#views.clear();
      return;
    }
    if (seen.every(({ isDrawn }) => isDrawn) && this.#framesDrawn++ > 2)
      this.#cost = meanCost(this.#cost, performance.now() - begun);
  };

  /** Over the end of the desk: one sees the face, the hands, and what is on the desk. Who still stands needs more room. */
  #frame(settled: number): void {
    const standing = 1 - settled;
    this.#camera.setTarget(new Vector3(0.06, 0.98 + 0.35 * standing, -0.5));
    this.#camera.fov = ((25 + 8 * standing) * Math.PI) / 180;
  }

  #show(view: View, time: number, seconds: number): void {
    const { canvas, inputs } = view;
    const context = canvas.getContext("2d");
    const scale = Math.min(2, Math.max(1, devicePixelRatio));
    const [width, height] = [Math.round(canvas.clientWidth * scale), Math.round(canvas.clientHeight * scale)];
    if (!context || !width || !height) return;
    const { agentId, state, toolName, accent, hour, reducedMotion } = inputs;
    if (hour !== this.#hour) {
      this.#hour = hour;
      const { nightBlend: night, darkMode: isDark } = officeTimeOfDayFromHour(hour);
      this.#light.set(hour);
      this.#world.setHour({ night, isDark, budget: 1 });
    }
    // Where a frame takes long, a run would take a minute.
    view.figure = advanceAtDesk(view.figure, seconds, reducedMotion || this.#cost > TOO_SLOW_MS);
    const { isRunning, chairZ, ...place } = stanceAtDesk(view.figure);
    this.#frame(view.figure.settle);
    const clip = isRunning
      ? "Running"
      : clipFor({ activity: "desk", state, isWalking: false, isThere: true, seconds: 0, phase: 0 });
    this.#crowd.draw(new Map([[agentId, { ...place, clip, rate: isRunning ? 0.8 : 1, distance: 0 }]]), time / 1000, {
      budget,
      isStill: reducedMotion,
    });
    const chair = Matrix.Translation(0, 0, chairZ);
    for (const mesh of this.#chair) mesh.thinInstanceSetMatrixAt(0, turned.multiply(chair), true);
    this.#world.screens.show(new Map([[0, screensOf({ visualState: state, ...(toolName ? { toolName } : {}) })]]));
    this.#world.screens.update(time / 1000, reducedMotion);
    const { colour, intensity } = lampOf(state, accent, reducedMotion ? 0 : time);
    this.#lens.emissiveColor = Color3.FromHexString(colour).scale(intensity * 1.3);

    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    const source = this.#engine.getRenderingCanvas()!;
    if (source.width !== width || source.height !== height) this.#engine.setSize(width, height);
    this.#engine.beginFrame();
    this.#scene.render();
    this.#engine.endFrame();
    context.clearRect(0, 0, width, height);
    context.drawImage(source, 0, 0);
    // Shaders that aren't ready leave things out without a word.
    view.isDrawn = this.#scene.isReady() && this.#chair.length > 0;
  }
}

/** For a chair that doesn't come. */
const plainChair: readonly Solid[] = [
  { at: [0, 0.44, 0], size: [0.5, 0.06, 0.5], colour: "#14586C" },
  { at: [0, 0.76, 0.25], size: [0.46, 0.5, 0.05], colour: "#14586C" },
  { at: [0, 0.21, 0], size: [0.06, 0.42, 0.06], colour: "#4B5960", round: "y" },
  { at: [0, 0.02, 0], size: [0.5, 0.04, 0.5], colour: "#4B5960", round: "y" },
];
/** The engine complains of meshes without a point. */
const nothing: SolidMesh = {
  positions: Array<number>(9).fill(0),
  normals: Array<number>(9).fill(0),
  colors: Array<number>(12).fill(0),
  indices: [0, 1, 2],
};
const turned = Matrix.RotationY(Math.PI);

/** A soft shadow below desk and chair. */
function contactShadow(scene: Scene): void {
  const [positions, normals, colors, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
  const sides = 32;
  const rings = [
    [0, 0.3],
    [0.55, 0.16],
    [0.8, 0.06],
    [1, 0],
  ] as const;
  for (const [index, [far, alpha]] of rings.entries())
    for (let side = 0; side <= sides; side++) {
      const angle = (side / sides) * 2 * Math.PI;
      positions.push(Math.cos(angle) * far * 1.6, 0.032, Math.sin(angle) * far * 1.1 - 0.35);
      normals.push(0, 1, 0);
      colors.push(0.08, 0.1, 0.09, alpha);
      if (!index || !side) continue;
      const own = index * (sides + 1) + side;
      const inner = own - sides - 1;
      indices.push(inner - 1, own - 1, own, inner - 1, own, inner);
    }
  const mesh = new Mesh("presence-floor", scene);
  Object.assign(new VertexData(), { positions, normals, colors, indices }).applyToMesh(mesh);
  const material = new StandardMaterial("presence-floor", scene);
  Object.assign(material, { disableLighting: true, backFaceCulling: false });
  material.emissiveColor.set(1, 1, 1);
  Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false });
}

/** A small lamp on the desk. Answers what shines in it. */
function lamp(scene: Scene): StandardMaterial {
  const { x, y, z } = LAMP;
  const body = new SolidBuilder();
  const metal = "#AEB5B6";
  body.add(
    [
      { at: [0, 0.015, 0], size: [0.16, 0.03, 0.16], colour: metal, round: "y" },
      { at: [0, 0.19, 0], size: [0.028, 0.34, 0.028], colour: metal, round: "y" },
    ],
    { x, y, z },
  );
  paintedMesh(scene, "presence-lamp", body.mesh, 0.5);
  const bulb = new SolidBuilder();
  bulb.ball([x, y + 0.38, z], 0.11, "#FFFFFF");
  const mesh = new Mesh("presence-lamp-lens", scene);
  Object.assign(new VertexData(), bulb.mesh).applyToMesh(mesh);
  const lens = new StandardMaterial("presence-lamp-lens", scene);
  lens.disableLighting = true;
  Object.assign(mesh, { material: lens, isPickable: false });
  return lens;
}

let shared: SharedPresence | null | undefined;
/** Nothing where no picture can be drawn. */
export function ensureSharedPresence(): SharedPresence | null {
  if (shared !== undefined) return shared;
  try {
    shared = new SharedPresence();
  } catch (error) {
    console.warn("[agent-office] no small view of an agent:", error);
    shared = null;
  }
  return shared;
}
