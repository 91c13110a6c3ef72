import type { Point } from "../../domain/geometry.ts";
import { Mesh, PBRMaterial, VertexData, type Scene } from "./engine.ts";

export const DISPATCH_TRANSFORMATION_DURATION_SECONDS = 1.2;
const HEIGHT = 1.9;
const RADIUS = 0.36;
const SEGMENTS = 24;
const ADDITIVE = 1;

const { cos, max, min, PI, sin } = Math;
const clamp = (value: number) => max(0, min(1, value));
const smoothstep = (value: number) => clamp(value) ** 2 * (3 - 2 * clamp(value));

export interface DispatchTransformationFrame {
  progress: number;
  pulse: number;
  /** The light at the old place, and at the new one. */
  sourceProgress: number;
  destinationProgress: number;
  characterScale: number;
  complete: boolean;
}
/** Light goes out at the old place first; then the figure grows at the new one. */
export function dispatchTransformationFrame(elapsedSeconds: number): DispatchTransformationFrame {
  const progress = clamp(elapsedSeconds / DISPATCH_TRANSFORMATION_DURATION_SECONDS);
  return {
    progress,
    pulse: sin(progress * PI),
    sourceProgress: clamp(progress / 0.34),
    destinationProgress: smoothstep((progress - 0.08) / 0.55),
    characterScale: max(0.04, smoothstep((progress - 0.12) / 0.48)),
    complete: progress >= 1,
  };
}

interface Running {
  startedAt: number;
  source: Mesh;
  destination: Mesh;
  scale: number;
}
/** Whoever gets a task while the user looks is at its desk in a moment, in a column of light. */
export class DispatchEffects {
  readonly #scene: Scene;
  readonly #running = new Map<string, Running>();

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  begin(agentId: string, from: Readonly<Point>, to: Readonly<Point>, accent: string, seconds: number): void {
    this.#end(agentId);
    const source = this.#column(`dispatch-source-${agentId}`, from, accent);
    const destination = this.#column(`dispatch-destination-${agentId}`, to, accent);
    this.#running.set(agentId, { startedAt: seconds, source, destination, scale: 0.04 });
  }

  update(seconds: number): void {
    for (const [agentId, effect] of this.#running) {
      const frame = dispatchTransformationFrame(seconds - effect.startedAt);
      if (frame.complete) {
        this.#end(agentId);
        continue;
      }
      const { source, destination } = effect;
      source.scaling.y = 0.2 + 0.8 * frame.sourceProgress;
      source.visibility = 1 - frame.sourceProgress;
      destination.scaling.y = 0.2 + 0.8 * frame.destinationProgress;
      destination.visibility = frame.pulse;
      effect.scale = frame.characterScale;
    }
  }

  /** How much of a figure is to be seen; undefined for whoever is whole. */
  scaleOf(agentId: string): number | undefined {
    return this.#running.get(agentId)?.scale;
  }

  dispose(): void {
    for (const agentId of this.#running.keys()) this.#end(agentId);
  }

  #end(agentId: string): void {
    const effect = this.#running.get(agentId);
    effect?.source.dispose(false, true);
    effect?.destination.dispose(false, true);
    this.#running.delete(agentId);
  }

  /** Bright at the floor, nothing at the top. */
  #column(name: string, { x, y, z }: Readonly<Point>, accent: string): Mesh {
    const [positions, colours, indices]: [number[], number[], number[]] = [[], [], []];
    for (let segment = 0; segment <= SEGMENTS; segment++) {
      const angle = (segment / SEGMENTS) * 2 * PI;
      for (const height of [0, HEIGHT]) {
        positions.push(cos(angle) * RADIUS, height, sin(angle) * RADIUS);
        colours.push(1, 1, 1, height ? 0 : 0.5);
      }
      const at = segment * 2;
      if (segment < SEGMENTS) indices.push(at, at + 1, at + 2, at + 1, at + 3, at + 2);
    }
    const mesh = new Mesh(name, this.#scene);
    Object.assign(new VertexData(), { positions, colors: colours, indices }).applyToMesh(mesh);
    const material = new PBRMaterial(name, this.#scene);
    Object.assign(material, { unlit: true, backFaceCulling: false, disableDepthWrite: true, alphaMode: ADDITIVE });
    material.albedoColor.fromHexString(accent);
    Object.assign(mesh, { material, isPickable: false, hasVertexAlpha: true });
    mesh.position.set(x, y, z);
    return mesh;
  }
}
