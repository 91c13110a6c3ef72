import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import type { CarModel, StreetCar } from "../../street/street-life.ts";
import { linear } from "../look/light.ts";
import { CAR_LIGHTS, type NearLight, nearLightsOf } from "../look/near-lights.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import { Matrix, Mesh, type Scene, VertexData } from "./engine.ts";
import { tune } from "./world.ts";

const MODELS: readonly CarModel[] = ["car-hatch", "car-van", "car-cab"];
const MOST_CARS = 4;
type Quad = readonly [corners: readonly (readonly [x: number, y: number, z: number, alpha: number])[], colour: string];

const lamp = (x: number, y: number, z: number, colour: string, [width, height] = [0.14, 0.09]): Quad => [
  [
    [x - width / 2, y - height / 2, z, 1],
    [x + width / 2, y - height / 2, z, 1],
    [x + width / 2, y + height / 2, z, 1],
    [x - width / 2, y + height / 2, z, 1],
  ],
  colour,
];
/** Lamps and the light that they throw on the road: brightest at the car, and wider farther away. */
const nightLights: readonly Quad[] = [
  ...[-0.55, 0.55].flatMap((x) => [lamp(x, 0.6, 1.72, "#FFD477"), lamp(x, 0.62, -1.72, "#D9483B")]),
  [
    [
      [-0.45, 0.03, 1.8, 0.42],
      [0.45, 0.03, 1.8, 0.42],
      [1.4, 0.03, 5.2, 0],
      [-1.4, 0.03, 5.2, 0],
    ],
    "#FFF3CE",
  ],
];
const brakeLights: readonly Quad[] = [-0.55, 0.55].map((x) => lamp(x, 0.62, -1.73, "#FF4A3C", [0.26, 0.14]));

function glowing(scene: Scene, name: string, quads: readonly Quad[]): Mesh {
  const [positions, normals, colors, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
  for (const [corners, colour] of quads) {
    const first = positions.length / 3;
    for (const [x, y, z, alpha] of corners) {
      positions.push(x, y, z);
      normals.push(0, 1, 0);
      colors.push(...linear(colour).asArray(), alpha);
    }
    indices.push(first, first + 1, first + 2, first, first + 2, first + 3);
  }
  const mesh = new Mesh(name, scene);
  Object.assign(new VertexData(), { positions, normals, colors, indices }).applyToMesh(mesh);
  const material = new StandardMaterial(name, scene);
  Object.assign(material, { disableLighting: true, backFaceCulling: false });
  material.emissiveColor.set(1, 1, 1);
  Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
  return mesh;
}

/** What stands before a car, in the light of both its lamps. */
const headlight = ({ x, z, turn }: StreetCar): NearLight => {
  const ahead = (metres: number, y: number) => [x + Math.sin(turn) * metres, y, z + Math.cos(turn) * metres] as const;
  return { from: ahead(1.7, 0.62), at: ahead(4.1, 0.5), reach: 2.9, strength: 2.6 };
};

const turned = new Matrix();
/** A set of meshes that are drawn once for each car. */
class Fleet {
  readonly meshes: Mesh[] = [];
  readonly matrices = new Float32Array(MOST_CARS * 16);
  add(mesh: Mesh): void {
    mesh.thinInstanceSetBuffer("matrix", this.matrices, 16, false);
    mesh.thinInstanceCount = 0;
    this.meshes.push(mesh);
  }
  place(cars: readonly StreetCar[]): void {
    const count = Math.min(MOST_CARS, cars.length);
    for (let index = 0; index < count; index++) {
      const { x, z, turn } = cars[index]!;
      Matrix.RotationYToRef(turn, turned)
        .setTranslationFromFloats(x, 0, z)
        .copyToArray(this.matrices, index * 16);
    }
    for (const mesh of this.meshes) {
      mesh.setEnabled(cars.length > 0);
      mesh.thinInstanceCount = count;
      mesh.thinInstanceBufferUpdated("matrix");
    }
  }
}

/** The cars on the road, with their lights after dark. */
export class StreetPicture {
  readonly #fleets = new Map<CarModel, Fleet>();
  readonly #lights = new Fleet();
  readonly #brakes = new Fleet();
  readonly #shadows: ShadowGenerator;
  readonly #scene: Scene;
  #isDark = false;
  #isDisposed = false;
  #hasShadows = true;

  constructor(scene: Scene, assets: SceneAssets, shadows: ShadowGenerator) {
    this.#shadows = shadows;
    this.#scene = scene;
    this.#lights.add(glowing(scene, "town-car-lights", nightLights));
    this.#brakes.add(glowing(scene, "town-car-brake-lights", brakeLights));
    for (const model of MODELS) void this.#load(assets, model);
  }

  async #load(assets: SceneAssets, model: CarModel): Promise<void> {
    const container = await assets.load(`models/agent-office/traffic/${model}.glb`);
    if (!container || this.#isDisposed) return;
    const fleet = new Fleet();
    const { matrices } = fleet;
    for (const mesh of instancedCopies(container, assets, { name: model, matrices, isStatic: false }, tune)) {
      fleet.add(mesh);
      if (this.#hasShadows) this.#shadows.addShadowCaster(mesh, false);
    }
    this.#fleets.set(model, fleet);
  }

  setNight(isDark: boolean): void {
    this.#isDark = isDark;
  }

  /** Where shadows are drawn only once, moving ones would stay behind. */
  setShadows(areWanted: boolean): void {
    this.#hasShadows = areWanted;
    for (const mesh of [...this.#fleets.values()].flatMap(({ meshes }) => meshes))
      if (areWanted) this.#shadows.addShadowCaster(mesh, false);
      else this.#shadows.removeShadowCaster(mesh, false);
  }

  draw(cars: readonly StreetCar[]): void {
    for (const [model, fleet] of this.#fleets) fleet.place(cars.filter((car) => car.model === model));
    const lit = this.#isDark ? cars : [];
    this.#lights.place(lit);
    nearLightsOf(this.#scene).set(0, CAR_LIGHTS, lit.slice(0, CAR_LIGHTS).map(headlight));
    this.#brakes.place(cars.filter(({ braking }) => braking > 0.01));
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const mesh of [...this.#fleets.values()].flatMap(({ meshes }) => meshes)) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose();
    }
    for (const mesh of [...this.#lights.meshes, ...this.#brakes.meshes]) mesh.dispose(false, true);
  }
}
