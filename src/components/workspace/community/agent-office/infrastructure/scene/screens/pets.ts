import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { Texture } from "@babylonjs/core/Materials/Textures/texture.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { publicAsset } from "#src/utils/public-asset.ts";
import { Mesh, VertexData, type Scene } from "../engine.ts";
import type { MonitorPair } from "./kinds.ts";
import { beforeScreen, CORNERS, type ScreenPlace } from "./places.ts";

const PICTURE = "textures/agent-office/monitor-pet.webp";
/** Eight pictures in each row: asleep above, awake below. */
const [FRAMES, ROWS] = [8, 2];
/** Asleep it has the screen for itself. While somebody works there, it sits in a corner and is faint. */
const poses = {
  asleep: { row: 0, x: 0, y: -0.005, size: 0.25, alpha: 0.9 },
  awake: { row: 1, x: 0.2, y: -0.085, size: 0.14, alpha: 0.62 },
} as const;

/** The little animals that live on the left screens, all in one stroke. */
export class ScreenPets {
  readonly #places: readonly ScreenPlace[];
  readonly #texture: Texture;
  readonly #mesh: Mesh;
  readonly #positions: Float32Array;
  readonly #uvs: Float32Array;
  readonly #colors: Float32Array;
  #hidden: ReadonlySet<number> = new Set();
  #shown: ReadonlyMap<number, MonitorPair> = new Map();

  constructor(scene: Scene, places: readonly ScreenPlace[]) {
    this.#places = places;
    this.#texture = new Texture(publicAsset(PICTURE), scene, { noMipmap: false, invertY: true });
    this.#positions = new Float32Array(places.length * 12);
    this.#uvs = new Float32Array(places.length * 8);
    this.#colors = new Float32Array(places.length * 16).fill(1);
    const normals = new Float32Array(places.length * 12);
    const indices = places.flatMap((_, index) => [0, 1, 2, 0, 2, 3].map((corner) => index * 4 + corner));
    this.#mesh = new Mesh("town-screen-pets", scene);
    const { positions, uvs, colors } = { positions: this.#positions, uvs: this.#uvs, colors: this.#colors };
    Object.assign(new VertexData(), { positions, normals, uvs, colors, indices }).applyToMesh(this.#mesh, true);
    const material = new StandardMaterial("town-screen-pets", scene);
    Object.assign(material, {
      disableLighting: true,
      disableDepthWrite: true,
      backFaceCulling: false,
      emissiveTexture: this.#texture,
      opacityTexture: this.#texture,
    });
    Object.assign(this.#mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
    this.#mesh.freezeWorldMatrix();
    this.#mesh.setEnabled(places.length > 0);
  }

  hangOn(node: TransformNode): void {
    this.#mesh.unfreezeWorldMatrix();
    this.#mesh.parent = node;
  }

  play(frame: number): void {
    this.#texture.uOffset = frame / FRAMES;
  }

  hide(places: ReadonlySet<number>): void {
    this.#hidden = places;
    this.#write();
  }

  show(shown: ReadonlyMap<number, MonitorPair>): void {
    this.#shown = shown;
    this.#write();
  }

  #write(): void {
    if (!this.#places.length) return;
    for (const [index, place] of this.#places.entries()) {
      const isResting = (this.#shown.get(place.workstation)?.[0] ?? "standby") === "standby";
      const { row, x, y, size, alpha } = isResting ? poses.asleep : poses.awake;
      const first = (Math.max(0, place.workstation) * 5) % FRAMES;
      for (const [corner, [across, up]] of CORNERS.entries()) {
        const vertex = index * 4 + corner;
        const half = this.#hidden.has(index) ? 0 : size / 2;
        this.#positions.set(beforeScreen(place, 0, [x + across * half, y + up * half, 0.004]), vertex * 3);
        this.#uvs[vertex * 2] = (first + (across + 1) / 2) / FRAMES;
        this.#uvs[vertex * 2 + 1] = 1 - (row + (1 - up) / 2) / ROWS;
        this.#colors[vertex * 4 + 3] = alpha;
      }
    }
    this.#mesh.updateVerticesData("position", this.#positions);
    this.#mesh.updateVerticesData("uv", this.#uvs);
    this.#mesh.updateVerticesData("color", this.#colors);
  }

  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
