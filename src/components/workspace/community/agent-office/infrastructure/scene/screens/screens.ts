import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { DynamicTexture } from "@babylonjs/core/Materials/Textures/dynamicTexture.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { Mesh, VertexData, type Scene } from "../engine.ts";
import { MONITOR_SCREENS, type MonitorPair, type MonitorScreen } from "./kinds.ts";
import { CELL, MONITOR_FRAMES, paintScreen } from "./painting.ts";
import { ScreenPets } from "./pets.ts";
import { beforeScreen, CORNERS, directionOfScreen, SCREEN, type ScreenPlace } from "./places.ts";

const QUIET: MonitorPair = ["standby", "standby"];
const FRAMES_PER_SECOND = 1000 / 180;

const pictures = new WeakMap<Scene, DynamicTexture>();
/** Painted once for each scene, with which it ends: while somebody furnishes, the room is built anew again and again. */
function pictureFor(scene: Scene): DynamicTexture {
  const known = pictures.get(scene);
  if (known) return known;
  const size = { width: CELL.width * MONITOR_FRAMES, height: CELL.height * MONITOR_SCREENS.length };
  const picture = new DynamicTexture("town-screens", size, scene, true);
  pictures.set(scene, picture);
  // What plays moves along its row, and begins again at its end.
  picture.wrapU = 1;
  const context = picture.getContext() as CanvasRenderingContext2D;
  for (const [row, screen] of MONITOR_SCREENS.entries())
    for (let frame = 0; frame < MONITOR_FRAMES; frame++)
      paintScreen(context, screen, frame, frame * CELL.width, row * CELL.height);
  picture.update(true);
  return picture;
}

/** All screens of the office in one stroke. What they show only moves over one picture, painted once. */
export class WorkstationScreens {
  readonly #mesh: Mesh;
  readonly #texture: DynamicTexture;
  readonly #material: StandardMaterial;
  readonly #places: readonly ScreenPlace[];
  readonly #uvs: Float32Array;
  readonly #positions: Float32Array;
  readonly #pets: ScreenPets;
  #shown: ReadonlyMap<number, MonitorPair> = new Map();
  #key = "";
  #frame = 0;

  constructor(scene: Scene, places: readonly ScreenPlace[]) {
    this.#places = places;
    this.#texture = pictureFor(scene);
    this.#texture.uOffset = 0;
    const data = new VertexData();
    const [positions, normals, indices]: [number[], number[], number[]] = [[], [], []];
    for (const place of places)
      for (const monitor of [0, 1] as const) {
        const first = positions.length / 3;
        const normal = directionOfScreen(place, monitor);
        for (const [across, up] of CORNERS) {
          const corner = [(across * SCREEN.width) / 2, (up * SCREEN.height) / 2, 0] as const;
          positions.push(...beforeScreen(place, monitor, corner));
          normals.push(normal.x, 0, normal.z);
        }
        indices.push(first, first + 1, first + 2, first, first + 2, first + 3);
      }
    this.#positions = Float32Array.from(positions);
    this.#uvs = new Float32Array((positions.length / 3) * 2);
    Object.assign(data, { positions, normals, indices, uvs: this.#uvs });
    this.#mesh = new Mesh("town-screens", scene);
    data.applyToMesh(this.#mesh, true);
    this.#material = new StandardMaterial("town-screens", scene);
    Object.assign(this.#material, {
      disableLighting: true,
      emissiveTexture: this.#texture,
      backFaceCulling: false,
    });
    Object.assign(this.#mesh, { material: this.#material, isPickable: false, alwaysSelectAsActiveMesh: true });
    this.#mesh.freezeWorldMatrix();
    this.#mesh.setEnabled(places.length > 0);
    this.#pets = new ScreenPets(scene, places);
    this.setNight(0);
    this.#write();
  }

  /** They go wherever this goes. */
  hangOn(node: TransformNode): void {
    this.#mesh.unfreezeWorldMatrix();
    this.#mesh.parent = node;
    this.#pets.hangOn(node);
  }

  /** In a dark room they shine as bright as the eye likes it. */
  setNight(blend: number): void {
    this.#texture.level = 0.85 + 0.27 * blend;
  }

  /** Those of desks that somebody moves right now, by their place in the list. */
  hide(places: ReadonlySet<number>): void {
    if (!this.#positions.length) return;
    const size = this.#positions.length / this.#places.length;
    const all = this.#positions.map((value, index) => (places.has(Math.floor(index / size)) ? 0 : value));
    this.#mesh.setVerticesData("position", all);
    this.#pets.hide(places);
  }

  show(shown: ReadonlyMap<number, MonitorPair>): void {
    const key = [...shown].join(";");
    if (key === this.#key) return;
    this.#key = key;
    this.#shown = shown;
    this.#write();
  }

  /** Moves all that plays to this moment, however many screens there are. */
  update(seconds: number, isStill: boolean): void {
    const frame = isStill ? 0 : Math.floor(seconds * FRAMES_PER_SECOND) % MONITOR_FRAMES;
    if (frame === this.#frame) return;
    this.#frame = frame;
    this.#texture.uOffset = frame / MONITOR_FRAMES;
    this.#pets.play(frame);
  }

  #write(): void {
    let at = 0;
    const rows = MONITOR_SCREENS.length;
    for (const { workstation } of this.#places)
      for (const screen of this.#shown.get(workstation) ?? QUIET) {
        // Not all at the same moment of their work.
        const { left, right, top, bottom } = cell(screen, (Math.max(0, workstation) * 3) % MONITOR_FRAMES, rows);
        this.#uvs.set([left, bottom, right, bottom, right, top, left, top], at);
        at += 8;
      }
    this.#mesh.updateVerticesData("uv", this.#uvs);
    this.#pets.show(this.#shown);
  }

  dispose(): void {
    this.#mesh.dispose();
    this.#material.dispose();
    this.#pets.dispose();
  }
}

/** Half a pixel inside its cell, so that no neighbour shines in. */
function cell(screen: MonitorScreen, frame: number, rows: number) {
  const row = MONITOR_SCREENS.indexOf(screen);
  const [x, y] = [0.75 / (CELL.width * MONITOR_FRAMES), 0.75 / (CELL.height * rows)];
  return {
    left: frame / MONITOR_FRAMES + x,
    right: (frame + 1) / MONITOR_FRAMES - x,
    top: 1 - row / rows - y,
    bottom: 1 - (row + 1) / rows + y,
  };
}
