import "@babylonjs/core/Animations/animatable.js";
import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import { ArcRotateCamera } from "@babylonjs/core/Cameras/arcRotateCamera.js";
import { Engine } from "@babylonjs/core/Engines/engine.js";
// Without this there is no soft light from all sides, and nothing says so.
import "@babylonjs/core/Materials/Textures/baseTexture.polynomial.js";
import { LoadAssetContainerAsync } from "@babylonjs/core/Loading/sceneLoader.js";
import type { PBRMaterial } from "@babylonjs/core/Materials/PBR/pbrMaterial.js";
import { Vector3 } from "@babylonjs/core/Maths/math.vector.js";
import { CreateGround } from "@babylonjs/core/Meshes/Builders/groundBuilder.js";
import { Scene } from "@babylonjs/core/scene.js";
import type { Mesh } from "@babylonjs/core/Meshes/mesh.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { newestQuestion } from "#src/utils/session/index.ts";
import "@babylonjs/loaders/glTF/glTFFileLoader.js";
import "@babylonjs/loaders/glTF/2.0/glTFLoader.js";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { SceneAssets } from "../infrastructure/scene/assets.ts";
import { instancedCopies } from "../infrastructure/scene/copies.ts";
import { glassMesh, shadeGlass } from "../infrastructure/scene/glass.ts";
import { Crowd, type FigureFrame } from "../infrastructure/scene/people/crowd.ts";
import { SolidBuilder } from "../infrastructure/scene/plan/solids.ts";
import { planPieces } from "../infrastructure/scene/plan/world.ts";
import { matricesOf, paintedMesh, tune } from "../infrastructure/scene/world.ts";
import { officeRenderBudget } from "../performance/render-budget.ts";
import { illustrate } from "../infrastructure/look/ink.ts";
import { createTownLight, linear, look } from "../infrastructure/look/light.ts";

/** How people move: by themselves, without motion, or as far through their clip as a hand says. */
export interface Playing {
  clip: string;
  isStill: boolean;
  share: number | undefined;
  /** One figure alone and from near, or all of them. */
  who: string;
}
const ROW = 5;

/** Stands models in rows on a lit floor, each with as much room as it needs. One engine serves all shelves. */
export class ArtStage {
  readonly #address: (path: string) => string;
  readonly #engine: Engine;
  readonly #scene: Scene;
  readonly #light: ReturnType<typeof createTownLight>;
  readonly #camera: ArcRotateCamera;
  readonly #paper: StandardMaterial;
  readonly #resize = () => this.#engine.resize();
  readonly #crowd: Crowd;
  readonly #assets: SceneAssets;
  #drawn: Mesh[] = [];
  #panes: Mesh | undefined;
  #lamps: PBRMaterial | undefined;
  #people: readonly string[] = [];
  #moves: Playing = { clip: "", isStill: false, share: undefined, who: "" };
  #shelf: AssetContainer[] = [];
  readonly #shown = newestQuestion();
  #isDark = false;

  constructor(canvas: HTMLCanvasElement, address: (path: string) => string) {
    this.#address = address;
    this.#engine = new Engine(canvas, true);
    const scene = new Scene(this.#engine);
    this.#scene = scene;
    scene.useRightHandedSystem = true;
    this.#light = createTownLight(scene, 60);
    // Rows can be long, and nothing here lies behind a town.
    scene.fogMode = Scene.FOGMODE_NONE;
    this.#camera = new ArcRotateCamera("camera", 0, 1, 60, Vector3.Zero(), scene);
    this.#camera.setPosition(new Vector3(13.6, 24.8, 28.3).normalize().scale(60));
    this.#camera.attachControl(canvas, true);
    Object.assign(this.#camera, {
      lowerRadiusLimit: 4,
      upperRadiusLimit: 160,
      fov: 0.22,
      wheelDeltaPercentage: 0.02,
    });
    const ground = CreateGround("ground", { width: 400, height: 400 }, scene);
    this.#paper = new StandardMaterial("ground", scene);
    this.#paper.diffuseColor = linear("#EAE7DF");
    this.#paper.specularColor.set(0, 0, 0);
    ground.material = this.#paper;
    ground.receiveShadows = true;
    this.setHour(12);
    this.#assets = new SceneAssets(scene);
    this.#crowd = new Crowd(scene, this.#assets, this.#light.shadows);
    this.#engine.runRenderLoop(() => {
      this.#move(performance.now() / 1000);
      scene.render();
    });
    window.addEventListener("resize", this.#resize);
  }

  setHour(hour: number): void {
    this.#light.set(hour);
    this.#isDark = officeTimeOfDayFromHour(hour).darkMode;
    this.#paper.emissiveColor = this.#paper.diffuseColor.scale(this.#isDark ? 0.06 : 0.4);
    this.#shine();
  }

  /** Stands pieces where they say, each with its place marked on the floor. */
  async showPieces(objects: readonly OfficeSpatialObject[]): Promise<void> {
    await this.show([], false);
    const isShown = this.#shown.still();
    const marks = new SolidBuilder();
    for (const { footprint, position } of objects) {
      const { width, depth } = footprint!;
      const solid = { at: [0, 0.003, 0], size: [width, 0.004, depth], colour: "#C9D8DB" } as const;
      marks.add([solid], { x: position[0], y: 0, z: position[2] });
    }
    const { drawn, lit, clear, models } = planPieces(objects);
    const [floor, ...made] = [marks.mesh, drawn, lit].map((solid) => paintedMesh(this.#scene, "town-row", solid, 0.8));
    this.#panes = glassMesh(this.#scene, clear);
    this.#lamps = made[1]!.material as PBRMaterial;
    this.#lamps.emissiveColor = linear("#FFF1DC");
    this.#drawn = [floor!, this.#panes];
    const stand = (meshes: readonly Mesh[]) => {
      this.#drawn.push(...meshes);
      for (const mesh of meshes) this.#light.shadows.addShadowCaster(mesh, false);
    };
    stand(made);
    this.#camera.target.set(-2, 0.8, 7.4);
    this.#camera.radius = 88;
    this.#shine();
    for (const [path, placements] of models) {
      const container = await this.#assets.load(path);
      if (!isShown()) return;
      const options = { name: "town-row", matrices: matricesOf(placements), isStatic: true };
      if (container) stand(instancedCopies(container, this.#assets, options, tune));
    }
  }
  #clearDrawn(): void {
    for (const mesh of this.#drawn) {
      this.#light.shadows.removeShadowCaster(mesh, false);
      mesh.dispose();
    }
    this.#drawn = [];
    this.#panes = this.#lamps = undefined;
  }

  /** Answers the clips that what stands there now can play. People are drawn as in the office. */
  show(models: readonly string[], arePeople: boolean): Promise<string[]> {
    return this.#shown.ask(async (isNewest) => {
      const all = arePeople ? [] : await Promise.all(models.map((path) => this.#load(path)));
      if (arePeople) await this.#crowd.setFigures(new Map(models.map((id) => [id, id])));
      if (!isNewest() || this.#scene.isDisposed) {
        for (const container of all) container.dispose();
        return [];
      }
      this.#clearDrawn();
      for (const container of this.#shelf) {
        for (const mesh of container.meshes) this.#light.shadows.removeShadowCaster(mesh, false);
        container.dispose();
      }
      this.#shelf = all;
      this.#people = arePeople ? models : [];
      this.#stand(all);
      return arePeople ? [...this.#crowd.clipNames] : [...new Set(groupsOf(all).map(({ name }) => name))];
    });
  }

  play(moves: Playing): void {
    if (this.#people.length && (moves.who !== this.#moves.who || !this.#moves.clip)) {
      this.#camera.target.set(0, 0.8, moves.who ? 0 : 1.5);
      this.#camera.radius = moves.who ? 11 : 32;
    }
    this.#moves = moves;
    for (const group of groupsOf(this.#shelf)) {
      group.stop();
      if (group.name === moves.clip) group.start(true);
    }
  }

  #move(seconds: number): void {
    const { clip, isStill, share, who } = this.#moves;
    const shown = who ? this.#people.filter((id) => id === who) : this.#people;
    const frames = shown.map((id, index): [string, FigureFrame] => {
      const [column, row] = [index % ROW, Math.floor(index / ROW)];
      const place = { x: who ? 0 : (column - (ROW - 1) / 2) * 1.5, y: 0, z: row * 1.7, turn: 0 };
      return [id, { ...place, clip, share, distance: 0 }];
    });
    const conditions = { residentCount: 5, darkMode: false, cameraInteracting: false, hidden: false };
    const budget = officeRenderBudget({ ...conditions, reducedMotion: isStill });
    this.#crowd.draw(new Map(frames), seconds, { budget, isStill });
  }

  end(): void {
    this.#shown.drop();
    window.removeEventListener("resize", this.#resize);
    this.#scene.dispose();
    this.#engine.dispose();
  }

  #load(path: string): Promise<AssetContainer> {
    return LoadAssetContainerAsync(this.#address(path), this.#scene);
  }

  #shine(): void {
    if (this.#panes) shadeGlass(this.#panes, this.#isDark ? 1 : 0);
    if (this.#lamps) this.#lamps.emissiveIntensity = this.#isDark ? 0.87 : 0.12;
    for (const material of this.#shelf.flatMap(({ materials }) => materials as PBRMaterial[])) {
      if (!/^light|lamp-light/.test(material.name)) continue;
      material.emissiveColor = linear("#FFD9A0");
      material.emissiveIntensity = this.#isDark ? look.lamps : 0;
    }
  }

  #stand(all: readonly AssetContainer[]): void {
    let [x, z, deep] = [0, 0, 0];
    const widest = Math.sqrt(all.length) * 2.4 * Math.max(1, ...all.map((one) => sizeOf(one.meshes).x * 0.45));
    for (const container of all) {
      container.addAllToScene();
      const root = container.rootNodes[0] as TransformNode;
      const size = sizeOf(container.meshes);
      if (x + size.x > widest) [x, z, deep] = [0, z + deep + 0.8, 0];
      root.position.set(x + size.x / 2 - widest / 2, 0, z + size.z / 2);
      x += size.x + 0.7;
      deep = Math.max(deep, size.z);
      for (const material of container.materials as PBRMaterial[]) {
        Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
        illustrate(material);
      }
      for (const mesh of container.meshes) {
        this.#light.shadows.addShadowCaster(mesh, false);
        mesh.receiveShadows = true;
        mesh.alwaysSelectAsActiveMesh = true;
      }
    }
    this.#shine();
    this.#camera.target.set(0, 0.5, (z + deep) / 2);
    this.#camera.radius = Math.max(14, widest * 3.4);
  }
}

const groupsOf = (containers: readonly AssetContainer[]): AnimationGroup[] =>
  containers.flatMap(({ animationGroups }) => animationGroups);

function sizeOf(
  meshes: readonly {
    getBoundingInfo: () => { boundingBox: { minimumWorld: Vector3; maximumWorld: Vector3 } };
    computeWorldMatrix: (isForced: boolean) => unknown;
  }[],
): Vector3 {
  const [low, high] = [new Vector3(Infinity, Infinity, Infinity), new Vector3(-Infinity, -Infinity, -Infinity)];
  for (const mesh of meshes) {
    mesh.computeWorldMatrix(true);
    const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
    if (minimumWorld.x > maximumWorld.x) continue;
    low.minimizeInPlace(minimumWorld);
    high.maximizeInPlace(maximumWorld);
  }
  return high.subtract(low);
}
