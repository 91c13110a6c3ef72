import { ArcRotateCamera } from "@babylonjs/core/Cameras/arcRotateCamera.js";
import { Viewport } from "@babylonjs/core/Maths/math.viewport.js";
import type { Point } from "../../domain/geometry.ts";
import type { Detail } from "./detail.ts";
import { type Engine, Vector3, type Scene } from "./engine.ts";

interface Portrait {
  agentId: string;
  canvas: HTMLCanvasElement;
}
export interface PortraitStance extends Point {
  turn: number;
  /** Over the feet. */
  head: number;
}
const EVERY_MS = 120;

/** Figures from near, drawn by the one engine before its own picture and copied from there. */
export class Portraits {
  readonly #scene: Scene;
  readonly #engine: Engine;
  readonly #detail: Detail;
  readonly #shown = new Set<Portrait>();
  #camera: ArcRotateCamera | undefined;
  #drawnAt = -Infinity;
  #next = 0;

  constructor(scene: Scene, engine: Engine, detail: Detail) {
    this.#detail = detail;
    this.#scene = scene;
    this.#engine = engine;
  }

  add(agentId: string, canvas: HTMLCanvasElement): () => void {
    const portrait = { agentId, canvas };
    this.#shown.add(portrait);
    this.#drawnAt = -Infinity;
    return () => void this.#shown.delete(portrait);
  }

  /** One at a time, and where drawing is slow only now and then. */
  draw(time: number, cost: number, stanceOf: (agentId: string) => PortraitStance | undefined): void {
    if (!this.#shown.size || time - this.#drawnAt < Math.max(EVERY_MS, cost * 8)) return;
    const all = [...this.#shown];
    const { agentId, canvas } = all[this.#next++ % all.length]!;
    const stance = stanceOf(agentId);
    const main = this.#scene.activeCamera;
    const source = this.#engine.getRenderingCanvas();
    if (!stance || !main || !source) return;
    this.#drawnAt = time;
    const { width, height } = canvas;
    const [fullWidth, fullHeight] = [this.#engine.getRenderWidth(), this.#engine.getRenderHeight()];
    // What the picture can't give is made larger.
    const scale = Math.min(1, fullWidth / width, fullHeight / height);
    const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
    this.#look(stance).viewport = new Viewport(0, 0, across / fullWidth, down / fullHeight);
    this.#scene.activeCamera = this.#camera!;
    try {
      this.#detail.fromNear(() => this.#scene.render(false));
    } finally {
      this.#scene.activeCamera = main;
    }
    canvas.getContext("2d")?.drawImage(source, 0, fullHeight - down, across, down, 0, 0, width, height);
  }

  /** Over the shoulder, so that one sees what the hands do. */
  #look({ x, y, z, turn, head }: PortraitStance): ArcRotateCamera {
    this.#camera ??= Object.assign(new ArcRotateCamera("portrait", 0, 1, 2.6, Vector3.Zero(), this.#scene), {
      fov: 0.5,
      minZ: 0.2,
      maxZ: 200,
    });
    const camera = this.#camera;
    camera.inputs.clear();
    camera.target.set(x + Math.sin(turn) * 0.3, y + head - 0.42, z + Math.cos(turn) * 0.3);
    Object.assign(camera, { alpha: Math.PI / 2 - turn + 1.05, beta: 1.12, radius: 2.9 });
    return camera;
  }
}
