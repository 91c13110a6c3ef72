import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { DynamicTexture } from "@babylonjs/core/Materials/Textures/dynamicTexture.js";
import type { OfficeActiveEvent, OfficeEventProp } from "../../activities/events.ts";
import type { AnimalFrame } from "../../animals/animal-life.ts";
import type { TownSpatialProjection } from "../../application/projection.ts";
import { OFFICE_FLOOR_Y, OFFICE_WINDOW_HEIGHT, OFFICE_WINDOW_WIDTH } from "../../domain/dimensions.ts";
import { turnedOffset } from "../../domain/geometry.ts";
import { stableUnit } from "../../domain/stable-unit.ts";
import { Mesh, VertexData, type Scene } from "./engine.ts";
import { SolidBuilder, type Solid } from "./plan/solids.ts";
import { paintedMesh } from "./world.ts";

const GROWING_SECONDS = 0.5;
/** Whatever their event says of their height. */
const ON_FLOOR: ReadonlySet<string> = new Set(["delivery-box", "delivery-bag"]);
const RAIN_SPEED = 0.55;

const box = (at: Solid["at"], size: Solid["size"], colour: string, turn = 0): Solid => ({ at, size, colour, turn });
const rod = (at: Solid["at"], size: Solid["size"], colour: string): Solid => ({ at, size, colour, round: "y" });
/** A piece of fried chicken with its bone, leaning out of the bucket. */
const drumstick = (x: number, z: number, tilt: number): Solid[] => [
  { at: [x, 0.17, z], size: [0.074, 0.1, 0.074], colour: "#C77A32", round: "y", taper: 0.78, lean: [0, tilt] },
  { at: [x - 0.064 * Math.sin(tilt), 0.226, z], size: [0.016, 0.05, 0.016], colour: "#F0D9B6", round: "y" },
];
/** All stand on what is below them. */
const things: Readonly<Record<string, readonly Solid[]>> = {
  "delivery-box": [
    box([0, 0.225, 0], [0.48, 0.45, 0.36], "#D6A266"),
    box([0, 0.465, 0], [0.495, 0.03, 0.375], "#C08A4E"),
    box([0, 0.225, 0.184], [0.3, 0.225, 0.01], "#F0E0C0"),
  ],
  "delivery-bag": [
    box([0, 0.175, 0], [0.28, 0.35, 0.2], "#D6A266"),
    box([0, 0.365, 0], [0.29, 0.03, 0.21], "#C08A4E"),
    box([0, 0.2, 0.102], [0.18, 0.12, 0.008], "#F0E0C0"),
  ],
  // Closed, for an open one on a stand looks like a lamp; and it stands in a pot, for by itself it would float.
  umbrella: [
    rod([0, 0.42, 0], [0.025, 0.84, 0.025], "#4B5960"),
    rod([0, 0.52, 0], [0.12, 0.52, 0.12], "#14586C"),
    rod([0, 0.87, 0], [0.05, 0.06, 0.05], "#C99A62"),
    rod([0, 0.19, 0], [0.28, 0.38, 0.28], "#B7B5AA"),
  ],
  // Its end stays clear of the meeting room's wall.
  whiteboard: [
    box([0, 1.35, -0.02], [1.34, 0.9, 0.04], "#F4F2EA"),
    ...[-0.62, 0.62].flatMap((x) => [
      box([x, 0.9, -0.04], [0.05, 1.8, 0.05], "#4B5960"),
      box([x, 0.02, -0.04], [0.05, 0.04, 0.5], "#4B5960"),
    ]),
    box([-0.35, 1.5, 0.003], [0.5, 0.03, 0.004], "#14586C"),
    box([-0.42, 1.4, 0.003], [0.36, 0.03, 0.004], "#BD6E52"),
  ],
  "sticky-note": [box([0, 0, 0.035], [0.12, 0.12, 0.01], "#E9C46A")],
  // The table is small: in their full size they would stand in each other.
  "pizza-box": [
    box([0, 0.025, 0], [0.34, 0.05, 0.34], "#D8B090"),
    box([0, 0.053, 0], [0.35, 0.008, 0.35], "#C8A080"),
    box([0, 0.025, 0.171], [0.24, 0.03, 0.004], "#E8C8A0"),
  ],
  "noodle-cup": [
    { ...rod([0, 0.06, 0], [0.084, 0.12, 0.084], "#E8E0D0"), taper: 1.28 },
    { ...rod([0, 0.06, 0], [0.094, 0.05, 0.094], "#F0D0A0"), taper: 1.1 },
    rod([0, 0.125, 0], [0.114, 0.012, 0.114], "#C08A4E"),
  ],
  "fried-chicken": [
    { ...rod([0, 0.065, 0], [0.126, 0.13, 0.126], "#F4E8D4"), taper: 1.3 },
    rod([0, 0.133, 0], [0.176, 0.014, 0.176], "#D95548"),
    box([0, 0.068, 0.072], [0.066, 0.055, 0.006], "#D95548"),
    ...drumstick(-0.044, -0.008, -0.36),
    ...drumstick(0.008, 0.011, 0.08),
    ...drumstick(0.052, -0.014, 0.42),
  ],
};

/** Nothing here stands quite still: how each thing moves, by the office's time in seconds. */
const idle: Readonly<Record<string, (mesh: Mesh, seconds: number, baseY: number) => void>> = {
  umbrella: (mesh, seconds) => void (mesh.rotation.z = 0.025 * wave(seconds, 0.42)),
  "sticky-note": (mesh, seconds) => void (mesh.rotation.z = 0.035 * wave(seconds, 0.85)),
  "noodle-cup": (mesh, seconds, baseY) => void (mesh.position.y = baseY + 0.004 * wave(seconds, 0.3)),
  "fried-chicken": (mesh, seconds, baseY) => void (mesh.position.y = baseY + 0.004 * wave(seconds, 0.3)),
};
const wave = (seconds: number, perSecond: number) => Math.sin(seconds * perSecond * 2 * Math.PI);
const smooth = (share: number) => share * share * (3 - 2 * share);

/** What is built anew when it changes. The cat is no thing, and comes and goes by itself. */
const signatureOf = (event: OfficeActiveEvent | undefined) =>
  JSON.stringify(event?.props.filter(({ kind }) => kind !== "cat"));

/** What a small event of the office brings along, as long as it lasts. */
export class EventPicture {
  readonly #scene: Scene;
  readonly #shadows: ShadowGenerator;
  #event: OfficeActiveEvent | undefined;
  #windows: TownSpatialProjection["spatialObjects"] = [];
  #things: { mesh: Mesh; prop: OfficeEventProp }[] = [];
  #rain: { mesh: Mesh; texture: DynamicTexture } | undefined;
  #isLeaving = false;
  #size = 0;
  #seenAt = 0;

  constructor(scene: Scene, shadows: ShadowGenerator) {
    this.#scene = scene;
    this.#shadows = shadows;
  }

  setWorld({ spatialObjects }: TownSpatialProjection): void {
    this.#windows = spatialObjects.filter(({ kind }) => kind === "wall-window");
    if (this.#rain) this.#beginRain();
  }

  /** Whoever comes back in the middle of leaving isn't built anew. */
  show(event: OfficeActiveEvent | undefined): void {
    const isSame = event?.instanceId === this.#event?.instanceId;
    const before = this.#event;
    if (event) this.#event = event;
    this.#isLeaving = !event;
    if (!event || (isSame && signatureOf(event) === signatureOf(before))) return;
    if (!isSame) this.#size = 0;
    this.#clear();
    for (const prop of event.props) {
      const solids = new SolidBuilder();
      solids.add(things[prop.kind] ?? [], { x: 0, y: 0, z: 0 });
      if (!solids.end) continue;
      const mesh = paintedMesh(this.#scene, `town-event-${prop.id}`, solids.mesh, 0.8);
      mesh.unfreezeWorldMatrix();
      const [x, y, z] = prop.position;
      mesh.position.set(x, ON_FLOOR.has(prop.kind) ? OFFICE_FLOOR_Y : y, z);
      mesh.rotation.y = prop.rotationY ?? 0;
      this.#things.push({ mesh, prop });
      this.#shadows.addShadowCaster(mesh, false);
    }
    if (event.props.some(({ kind }) => kind === "rain-overlay")) this.#beginRain();
  }

  /** The cat that comes in from the street is a real one. */
  get cat(): AnimalFrame | undefined {
    const prop = this.#event?.props.find(({ kind }) => kind === "cat");
    if (!prop || this.#size === 0) return undefined;
    const { position, rotationY: turn = 0, scale = 1 } = prop;
    const [x, y, z] = position;
    return { id: "stray", x, y, z, turn, clip: "Idle", rate: 1, size: scale * smooth(this.#size) };
  }

  /** On the outside of each window, wherever it hangs now. */
  #beginRain(): void {
    this.#endRain();
    if (!this.#windows.length) return;
    const data = new VertexData();
    const [positions, normals, uvs, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
    for (const {
      position: [x, y, z],
      rotationY,
    } of this.#windows) {
      const first = positions.length / 3;
      for (const [across, up] of [
        [-1, -1],
        [1, -1],
        [1, 1],
        [-1, 1],
      ] as const) {
        const corner = turnedOffset((across * OFFICE_WINDOW_WIDTH) / 2, -0.06, rotationY);
        positions.push(x + corner.x, y + (up * OFFICE_WINDOW_HEIGHT) / 2, z + corner.z);
        normals.push(0, 0, 1);
        uvs.push((across + 1) / 2, (up + 1) / 2);
      }
      indices.push(first, first + 1, first + 2, first, first + 2, first + 3);
    }
    Object.assign(data, { positions, normals, uvs, indices });
    const mesh = new Mesh("town-rain", this.#scene);
    data.applyToMesh(mesh);
    const texture = rainTexture(this.#scene);
    const material = new StandardMaterial("town-rain", this.#scene);
    Object.assign(material, { disableLighting: true, backFaceCulling: false, opacityTexture: texture });
    material.emissiveColor.set(0.42, 0.58, 0.66);
    Object.assign(mesh, { material, isPickable: false, alwaysSelectAsActiveMesh: true });
    this.#rain = { mesh, texture };
  }
  #endRain(): void {
    this.#rain?.mesh.dispose(false, true);
    this.#rain = undefined;
  }

  step(seconds: number, isStill: boolean): void {
    const passed = Math.min(GROWING_SECONDS, Math.max(0, seconds - this.#seenAt));
    this.#seenAt = seconds;
    const step = isStill ? 1 : passed / GROWING_SECONDS;
    this.#size = Math.min(1, Math.max(0, this.#size + (this.#isLeaving ? -step : step)));
    for (const { mesh, prop } of this.#things) {
      mesh.scaling.setAll(Math.max(0.001, (prop.scale ?? 1) * smooth(this.#size)));
      // Whoever leaves keeps the pose.
      if (!isStill && !this.#isLeaving) idle[prop.kind]?.(mesh, seconds, prop.position[1]);
    }
    if (this.#rain) {
      this.#rain.texture.vOffset = isStill ? 0 : (seconds * RAIN_SPEED) % 1;
      this.#rain.mesh.visibility = 0.75 * this.#size;
    }
    if (this.#isLeaving && this.#size === 0 && this.#event) {
      this.#event = undefined;
      this.#clear();
    }
  }

  #clear(): void {
    this.#endRain();
    for (const { mesh } of this.#things) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose(false, true);
    }
    this.#things = [];
  }

  dispose(): void {
    this.#clear();
  }
}

/** Streaks of drops, the same at every start. */
function rainTexture(scene: Scene): DynamicTexture {
  const size = 128;
  const texture = new DynamicTexture("town-rain", { width: size, height: size }, scene, true);
  const context = texture.getContext() as CanvasRenderingContext2D;
  context.clearRect(0, 0, size, size);
  context.fillStyle = context.strokeStyle = "#ffffff";
  // The pane itself is a little dim behind the drops.
  context.globalAlpha = 0.3;
  context.fillRect(0, 0, size, size);
  context.lineCap = "round";
  for (let drop = 0; drop < 34; drop++) {
    const [x, y, long] = ["x", "y", "l"].map((part) => stableUnit(`rain:${drop}:${part}`)) as [number, number, number];
    context.globalAlpha = 0.35 + 0.5 * long;
    context.lineWidth = 1 + long * 1.2;
    // Once more above, so that no seam shows where the picture begins again.
    for (const top of [y * size, y * size - size]) {
      context.beginPath();
      context.moveTo(x * size, top);
      context.lineTo(x * size, top + 6 + long * 16);
      context.stroke();
    }
  }
  texture.hasAlpha = true;
  texture.update(true);
  return texture;
}
