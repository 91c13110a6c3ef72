import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import "@babylonjs/core/Rendering/outlineRenderer.js";
import type { TownSpatialProjection } from "../../application/projection.ts";
import type { Point } from "../../domain/geometry.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import type { Mesh, Scene } from "./engine.ts";
import { planRug } from "./plan/ground.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { planPieces } from "./plan/world.ts";
import { matricesOf, paintedMesh, standInFor, tune } from "./world.ts";

const selected = Color3.FromHexString("#14586C");
const refused = Color3.FromHexString("#D6362B");
const OUTLINE_PIXELS = 2;

/** Furniture that is selected or carried: drawn for itself, so that moving it builds nothing anew. */
export class PieceInHand {
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #shadows: ShadowGenerator;
  readonly #root: TransformNode;
  #meshes: Mesh[] = [];
  /** Painted for this piece alone, with their materials. */
  #own: Mesh[] = [];
  #key = "";
  #isRefused = false;

  /** Told when a model has come. */
  readonly #ask: () => void;

  constructor(scene: Scene, assets: SceneAssets, shadows: ShadowGenerator, ask: () => void) {
    this.#ask = ask;
    this.#scene = scene;
    this.#assets = assets;
    this.#shadows = shadows;
    this.#root = new TransformNode("town-in-hand", scene);
    scene.onBeforeRenderObservable.add(this.#outline);
  }

  #isCompiled = true;
  /** What draws outlines is compiled first, and tells nobody when it is ready. */
  get isCompiled(): boolean {
    if (this.#isCompiled) return true;
    const outlines = this.#scene.getOutlineRenderer();
    this.#isCompiled = this.#meshes.every((mesh) =>
      mesh.subMeshes.every((part) => outlines.isReady(part, mesh.hasThinInstances)),
    );
    if (this.#isCompiled) this.#ask();
    return this.#isCompiled;
  }

  /** As wide from afar as from near. */
  readonly #outline = (): void => {
    const { orthoLeft, orthoRight } = this.#scene.activeCamera ?? {};
    const width = this.#scene.getEngine().getRenderingCanvas()?.clientWidth;
    if (!width || typeof orthoLeft !== "number" || typeof orthoRight !== "number") return;
    for (const mesh of this.#meshes) mesh.outlineWidth = ((orthoRight - orthoLeft) / width) * OUTLINE_PIXELS;
  };

  /** The pieces as they lie around the origin. The same key means the same pieces. */
  show(key: string, { spatialObjects, rugs }: Pick<TownSpatialProjection, "spatialObjects" | "rugs">): void {
    if (key === this.#key) return;
    this.#clear();
    this.#key = key;
    const plan = planPieces(spatialObjects);
    const rug = new SolidBuilder();
    for (const one of rugs) planRug(rug, one, 0.022);
    for (const solid of [plan.drawn, plan.lit, rug.mesh]) {
      if (!solid.positions.length) continue;
      const mesh = paintedMesh(this.#scene, "town-in-hand", solid, 0.8);
      this.#own.push(mesh);
      this.#take(mesh, solid !== rug.mesh);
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
    Object.assign(mesh, { outlineColor: selected, overlayColor: refused, overlayAlpha: 0.55 });
    mesh.renderOutline = isBody && !this.#isRefused;
    mesh.renderOverlay = this.#isRefused;
    this.#meshes.push(mesh);
    this.#isCompiled = false;
  }

  place({ x, y, z }: Point, turn: number, isRefused: boolean): void {
    this.#root.position.set(x, y, z);
    this.#root.rotation.y = turn;
    if (isRefused === this.#isRefused) return;
    this.#isRefused = isRefused;
    for (const mesh of this.#meshes) {
      mesh.renderOverlay = isRefused;
      mesh.renderOutline = !isRefused;
    }
  }

  hide(): void {
    this.#clear();
  }

  #clear(): void {
    this.#key = "";
    for (const mesh of this.#meshes) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose(false, this.#own.includes(mesh));
    }
    this.#meshes = [];
    this.#own = [];
  }

  dispose(): void {
    this.#scene.onBeforeRenderObservable.removeCallback(this.#outline);
    this.#clear();
    this.#root.dispose();
  }
}
