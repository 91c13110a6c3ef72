import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { SelectionOutlineLayer } from "@babylonjs/core/Layers/selectionOutlineLayer.js";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import "@babylonjs/core/Rendering/outlineRenderer.js";
import type { TownSpatialProjection } from "../../application/projection.ts";
import type { Point } from "../../domain/geometry.ts";
import type { OfficeSpatialObject } from "../../domain/spatial-object.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import type { Mesh, PBRMaterial, Scene } from "./engine.ts";
import { glassMesh, shadeGlass } from "./glass.ts";
import { planRug } from "./plan/ground.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { planPieces } from "./plan/world.ts";
import { WorkstationScreens } from "./screens/screens.ts";
import { matricesOf, paintedMesh, shine, standInFor, tune } from "./world.ts";

/** By day, and after dark. */
const selected = [Color3.FromHexString("#14586C"), Color3.FromHexString("#7CCBE4")] as const;
const refused = Color3.FromHexString("#D6362B");
const OUTLINE_PIXELS = 1.5;
const COMPILING_MS = 20_000;

export interface PieceInHandOptions {
  scene: Scene;
  assets: SceneAssets;
  shadows: ShadowGenerator;
  /** From 0 by day to 1 at night. */
  night: () => number;
  /** Something in the picture has changed. */
  ask: () => void;
}

interface ShownPieces extends Pick<TownSpatialProjection, "spatialObjects" | "rugs"> {
  /** What stands around them, and they themselves. */
  neighbours: readonly OfficeSpatialObject[];
}

/** Furniture that is selected or carried: drawn for itself, so that moving it builds nothing anew. */
export class PieceInHand {
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #shadows: ShadowGenerator;
  readonly #root: TransformNode;
  readonly #outline: SelectionOutlineLayer;
  #meshes: Mesh[] = [];
  /** Those with an outline. */
  #bodies: Mesh[] = [];
  /** Painted for this piece alone, with their materials. */
  #own: Mesh[] = [];
  #screens: WorkstationScreens | undefined;
  #key = "";
  #isRefused = false;

  readonly #ask: () => void;
  readonly #night: () => number;

  constructor({ scene, assets, shadows, night, ask }: PieceInHandOptions) {
    this.#ask = ask;
    this.#night = night;
    this.#scene = scene;
    this.#assets = assets;
    this.#shadows = shadows;
    this.#root = new TransformNode("town-in-hand", scene);
    this.#outline = new SelectionOutlineLayer("town-in-hand", scene, { useDepthOcclusion: false });
    this.#outline.outlineThickness = OUTLINE_PIXELS;
  }

  #isCompiled = true;
  #markedAt = 0;
  /** What draws pieces and outlines is compiled first, and tells nobody when it is ready. */
  get isCompiled(): boolean {
    if (this.#isCompiled) return true;
    const overlays = this.#scene.getOutlineRenderer();
    const isReady =
      (this.#isRefused || this.#outline.isLayerReady()) &&
      this.#meshes.every(
        (mesh) =>
          mesh.subMeshes.every((part) =>
            (this.#isRefused ? overlays : this.#outline).isReady(part, mesh.hasThinInstances),
          ) && mesh.isReady(true),
      );
    this.#isCompiled = isReady || performance.now() - this.#markedAt > COMPILING_MS;
    if (this.#isCompiled) this.#ask();
    return this.#isCompiled;
  }

  /** One line around all that belongs together, or red over what can't stand there. */
  #mark(): void {
    this.#outline.clearSelection();
    this.#outline.outlineColor = selected[this.#night() > 0.5 ? 1 : 0];
    if (!this.#isRefused && this.#bodies.length) this.#outline.addSelection(this.#bodies);
    for (const mesh of this.#meshes) mesh.renderOverlay = this.#isRefused;
    this.#isCompiled = false;
    this.#markedAt = performance.now();
  }

  /** The pieces as they lie around the origin. The same key means the same pieces. */
  show(key: string, { spatialObjects, neighbours, rugs }: ShownPieces): void {
    if (key === this.#key) return;
    this.#clear();
    this.#key = key;
    const plan = planPieces(spatialObjects, { neighbours });
    if (plan.screens.length) {
      this.#screens = new WorkstationScreens(this.#scene, plan.screens);
      this.#screens.setNight(this.#night());
      this.#screens.hangOn(this.#root);
    }
    const rug = new SolidBuilder();
    for (const one of rugs) planRug(rug, one, 0.022);
    for (const solid of [plan.drawn, plan.lit, rug.mesh]) {
      if (!solid.positions.length) continue;
      const mesh = paintedMesh(this.#scene, "town-in-hand", solid, 0.8);
      this.#own.push(mesh);
      this.#take(mesh, solid !== rug.mesh);
    }
    if (plan.clear.positions.length) {
      const panes = glassMesh(this.#scene, plan.clear);
      shadeGlass(panes, this.#night());
      this.#own.push(panes);
      this.#take(panes, false);
    }
    for (const [path, placements] of plan.models) void this.#stand(key, path, matricesOf(placements));
  }

  async #stand(key: string, path: string, matrices: Float32Array): Promise<void> {
    const container = await this.#assets.soon(path);
    if (key !== this.#key) return;
    if (container) {
      const options = { name: "town-in-hand", matrices, isStatic: true };
      for (const mesh of instancedCopies(container, this.#assets, options, tune)) this.#take(mesh, true);
    } else {
      const block = standInFor(this.#scene, path, matrices);
      this.#own.push(block);
      this.#take(block, true);
    }
    this.#ask();
  }

  #take(mesh: Mesh, isBody: boolean): void {
    mesh.unfreezeWorldMatrix();
    mesh.parent = this.#root;
    if (isBody) this.#shadows.addShadowCaster(mesh, false);
    shine(mesh.material as PBRMaterial, this.#night());
    Object.assign(mesh, { overlayColor: refused, overlayAlpha: 0.55 });
    this.#meshes.push(mesh);
    if (isBody) this.#bodies.push(mesh);
    this.#mark();
  }

  place({ x, y, z }: Point, turn: number, isRefused: boolean): void {
    this.#root.position.set(x, y, z);
    this.#root.rotation.y = turn;
    if (isRefused === this.#isRefused) return;
    this.#isRefused = isRefused;
    this.#mark();
  }

  hide(): void {
    this.#clear();
  }

  #clear(): void {
    this.#key = "";
    this.#screens?.dispose();
    this.#screens = undefined;
    this.#outline.clearSelection();
    this.#bodies = [];
    for (const mesh of this.#meshes) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose(false, this.#own.includes(mesh));
    }
    this.#meshes = [];
    this.#own = [];
  }

  dispose(): void {
    this.#clear();
    this.#outline.dispose();
    this.#root.dispose();
  }
}
