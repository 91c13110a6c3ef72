import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import type { Point } from "../../../domain/geometry.ts";
import { Mesh, VertexData, type Scene } from "../engine.ts";

export const DISPATCH_TRANSFORMATION_DURATION_SECONDS = 0.9;
const { max, min, PI, sin } = Math;
const clamp = (value: number) => min(1, max(0, value));
const smoothstep = (value: number) => clamp(value) ** 2 * (3 - 2 * clamp(value));
/** Grows a little beyond its size, and settles. */
const revealScale = (value: number) => smoothstep(value) + 0.06 * sin(clamp(value) * PI) * clamp(value);

/** A figure that is given work leaves one place and is at its desk: all that follows from the time that has passed. */
export function dispatchTransformationFrame(elapsedSeconds: number) {
  const progress = clamp(elapsedSeconds / DISPATCH_TRANSFORMATION_DURATION_SECONDS);
  return {
    progress,
    pulse: sin(progress * PI),
    sourceProgress: clamp(progress / 0.34),
    destinationProgress: smoothstep((progress - 0.08) / 0.55),
    characterScale: max(0.04, revealScale((progress - 0.12) / 0.48)),
    complete: progress >= 1,
  };
}

interface Running {
  startedAt: number;
  source: Mesh;
  destination: Mesh;
}
const SIDES = 24;

/** The light in which somebody vanishes and appears. */
export class DispatchEffects {
  readonly #scene: Scene;
  readonly #running = new Map<string, Running>();

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  begin(id: string, from: Readonly<Point>, to: Readonly<Point>, accent: string, seconds: number): void {
    this.#end(id);
    this.#running.set(id, {
      startedAt: seconds,
      source: this.#ring(from, accent),
      destination: this.#ring(to, accent),
    });
  }

  /** How large each figure is that is just appearing. */
  update(seconds: number): ReadonlyMap<string, number> {
    const scales = new Map<string, number>();
    for (const [id, { startedAt, source, destination }] of this.#running) {
      const frame = dispatchTransformationFrame(seconds - startedAt);
      if (frame.complete) {
        this.#end(id);
        continue;
      }
      scales.set(id, frame.characterScale);
      const width = 1 - 0.7 * frame.sourceProgress;
      source.scaling.set(width, 1 + frame.sourceProgress * 0.3, width);
      source.visibility = 0.4 * (1 - frame.sourceProgress);
      destination.scaling.set(1, max(0.05, frame.destinationProgress), 1);
      destination.visibility = 0.45 * frame.pulse;
    }
    return scales;
  }

  dispose(): void {
    for (const id of this.#running.keys()) this.#end(id);
  }

  #end(id: string): void {
    const running = this.#running.get(id);
    this.#running.delete(id);
    running?.source.dispose(false, true);
    running?.destination.dispose(false, true);
  }

  /** A curtain of light that fades upwards. */
  #ring({ x, y, z }: Readonly<Point>, accent: string): Mesh {
    const [positions, normals, colors, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
    for (let side = 0; side <= SIDES; side++) {
      const angle = (side / SIDES) * 2 * PI;
      const [across, along] = [Math.cos(angle), sin(angle)];
      positions.push(across * 0.42, 0, along * 0.42, across * 0.36, 1.8, along * 0.36);
      normals.push(across, 0, along, across, 0, along);
      colors.push(1, 1, 1, 1, 1, 1, 1, 0);
      if (side) indices.push(side * 2 - 2, side * 2, side * 2 - 1, side * 2, side * 2 + 1, side * 2 - 1);
    }
    const mesh = new Mesh("dispatch", this.#scene);
    Object.assign(new VertexData(), { positions, normals, colors, indices }).applyToMesh(mesh);
    Object.assign(mesh, { material: additiveMaterial(this.#scene, accent), hasVertexAlpha: true, isPickable: false });
    mesh.position.set(x, y, z);
    return mesh;
  }
}

function additiveMaterial(scene: Scene, accent: string): StandardMaterial {
  const material = new StandardMaterial("dispatch", scene);
  // 1 adds its light to what lies behind.
  Object.assign(material, { disableLighting: true, backFaceCulling: false, disableDepthWrite: true, alphaMode: 1 });
  material.emissiveColor = Color3.FromHexString(accent);
  return material;
}
