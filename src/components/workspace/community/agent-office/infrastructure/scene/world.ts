import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { OFFICE_FURNITURE_MODEL_SPECS } from "../../modules/registry.ts";
import { illustrate } from "../look/ink.ts";
import { linear, look } from "../look/light.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import { Matrix, Mesh, PBRMaterial, Quaternion, Vector3, VertexData, type Scene } from "./engine.ts";
import { glassMesh, shadeGlass } from "./glass.ts";
import { growGrass } from "./grass.ts";
import { groundShade } from "./ground-shade.ts";
import { KIOSK, kioskMarks } from "./kiosk-mark.ts";
import { createRoomLights, type LampHour } from "./night.ts";
import { WorkstationScreens } from "./screens/screens.ts";
import { JoinedBodies, type Span } from "./plan/joined.ts";
import { SolidBuilder, type SolidMesh } from "./plan/solids.ts";
import type { DrawnKind, ModelPlacement, WorldPlan } from "./plan/world.ts";

/** What stands still in the scene: ground, walls and furniture, however many pieces, in a few strokes. */
export interface StandingWorld {
  /** Each piece is there, if only as a plain block. */
  ready: Promise<void>;
  screens: WorkstationScreens;
  setHour(hour: LampHour): void;
  moveLights(lights: WorldPlan["lights"]): void;
  setEditing(isEditing: boolean): void;
  /** Blades and blossoms that nobody could make out. */
  setSmall(areSeen: boolean): void;
  /** Pieces and rugs that somebody holds in the hand aren't seen at their old places. */
  hide(ids: ReadonlySet<string>): void;
  dispose(): void;
}

export const tune = (material: PBRMaterial) => {
  // The fewer kinds of shaders there are, the sooner the first picture comes: no material has anything of its own.
  Object.assign(material, {
    environmentIntensity: 0.42,
    maxSimultaneousLights: 7,
    enableSpecularAntiAliasing: false,
  });
  // Leaves and blades look up on both sides; turned over, half of them would be black.
  if (material.name.startsWith("green")) material.twoSidedLighting = false;
  illustrate(material);
};

export function paintedMesh(scene: Scene, name: string, solid: SolidMesh, roughness: number): Mesh {
  const mesh = new Mesh(name, scene);
  Object.assign(new VertexData(), solid).applyToMesh(mesh);
  const material = new PBRMaterial(name, scene);
  Object.assign(material, { metallic: 0, roughness, backFaceCulling: false });
  tune(material);
  Object.assign(mesh, { material, receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
  mesh.freezeWorldMatrix();
  return mesh;
}

export const matricesOf = (placements: readonly ModelPlacement[]): Float32Array => {
  const all = new Float32Array(placements.length * 16);
  for (const [index, { x, y, z, rotationY, scale }] of placements.entries())
    Matrix.Compose(
      new Vector3(...(scale as [number, number, number])),
      Quaternion.RotationAxis(Vector3.Up(), rotationY),
      new Vector3(x, y, z),
    ).copyToArray(all, index * 16);
  return all;
};

/** Lamps and lit windows. */
const shinesAtNight = ({ name }: { name: string }) => /^light|lamp-light/.test(name);
/** From 0 by day to 1 at night. */
export function shine(material: PBRMaterial, night: number): void {
  if (!shinesAtNight(material)) return;
  material.emissiveColor = linear("#FFD9A0");
  material.emissiveIntensity = night * look.lamps;
}

const modelSizes = new Map(Object.values(OFFICE_FURNITURE_MODEL_SPECS).map(({ url, targetSize }) => [url, targetSize]));
const [LEAST_HEIGHT, TOP] = [0.18, 0.04];
/** A plain block as large as the model, for as long as that hasn't come. */
export function standInFor(scene: Scene, path: string, matrices: Float32Array): Mesh {
  const [width, high, depth] = modelSizes.get(path) ?? [0.6, 0.6, 0.6];
  const height = Math.max(LEAST_HEIGHT, high);
  const builder = new SolidBuilder();
  const block = [
    { at: [0, (height - TOP) / 2, 0], size: [width, height - TOP, depth], colour: "#DBD0BC" },
    { at: [0, height - TOP / 2, 0], size: [width * 0.98, TOP, depth * 0.98], colour: "#EAE7DF" },
  ] as const;
  builder.add(block, { x: 0, y: 0, z: 0 });
  const mesh = paintedMesh(scene, `stand-in ${path}`, builder.mesh, 0.9);
  mesh.thinInstanceSetBuffer("matrix", matrices, 16, true);
  return mesh;
}

/** A mesh in which single pieces can be left out. */
class Sparse {
  readonly #mesh: Mesh;
  readonly #whole: Float32Array;
  readonly #spans: ReadonlyMap<string, readonly Span[]>;
  readonly #hidden = new Set<string>();

  constructor(mesh: Mesh, positions: ArrayLike<number>, spans: ReadonlyMap<string, readonly Span[]>) {
    this.#mesh = mesh;
    this.#whole = Float32Array.from(positions);
    this.#spans = spans;
  }
  hide(ids: ReadonlySet<string>): void {
    const wanted = [...ids].filter((id) => this.#spans.get(id)?.some(([from, to]) => from < to));
    if (wanted.length === this.#hidden.size && wanted.every((id) => this.#hidden.has(id))) return;
    this.#hidden.clear();
    const shown = this.#whole.slice();
    for (const id of wanted) {
      this.#hidden.add(id);
      for (const [from, to] of this.#spans.get(id)!) shown.fill(0, from, to);
    }
    this.#mesh.setVerticesData("position", shown);
  }
}
const isRoad = (name: string) => name.includes("city-road");
/** Beyond it the engine needs longer indices, and for those another kind of each shader. */
const MOST_VERTICES = 65_000;
/** So many copies of a model are drawn as copies; fewer are joined with all others. */
const MANY = 5;

/** `onLate` is told when a model has come after all. */
export function buildWorld(
  scene: Scene,
  assets: SceneAssets,
  shadows: ShadowGenerator,
  plan: WorldPlan,
  onLate: () => void,
): StandingWorld {
  const ground = paintedMesh(scene, "town-ground", plan.ground, 0.95);
  const lawn = paintedMesh(scene, "town-lawn", plan.lawn, 0.95);
  growGrass(lawn);
  const drawn = paintedMesh(scene, "town-drawn", plan.drawn, 0.8);
  shadows.addShadowCaster(drawn, false);
  const lit = paintedMesh(scene, "town-lit", plan.lit, 0.6);
  /** With the materials that are theirs alone. */
  const own = new Set<Mesh>([lawn, ground, drawn, lit]);
  /** The materials of models belong to their files, which may be used again. */
  const borrowed = new Set<Mesh>();
  const panes = glassMesh(scene, plan.clear);
  const spansOf = (kind: DrawnKind) => new Map([...plan.spans].map(([id, spans]) => [id, [spans[kind]]]));
  const sparse = [
    new Sparse(drawn, plan.drawn.positions, spansOf("drawn")),
    new Sparse(lit, plan.lit.positions, spansOf("lit")),
    new Sparse(panes, plan.clear.positions, spansOf("clear")),
    new Sparse(ground, plan.ground.positions, new Map([...plan.rugSpans].map(([id, span]) => [id, [span]]))),
  ];
  const shade = groundShade(scene, assets, plan.models);
  borrowed.add(shade.mesh);
  sparse.push(new Sparse(shade.mesh, shade.positions, shade.spans));
  const roomLights = createRoomLights(scene, plan);
  const screens = new WorkstationScreens(scene, plan.screens);
  const lamps = new Set<PBRMaterial>();
  let [isDisposed, dark] = [false, 0];
  const light = (material: PBRMaterial) => {
    lamps.add(material);
    shine(material, dark);
  };
  const litMaterial = lit.material as PBRMaterial;
  litMaterial.emissiveColor = linear("#FFF1DC");
  let hidden: ReadonlySet<string> = new Set();
  const small: Mesh[] = [];
  const copiesOf = new Map<readonly ModelPlacement[], readonly Mesh[]>();
  /** Whoever is hidden has no size. */
  const place = (placements: readonly ModelPlacement[]) => {
    const all = matricesOf(placements);
    for (const [index, { id }] of placements.entries()) if (hidden.has(id)) all.fill(0, index * 16, index * 16 + 15);
    return all;
  };
  const kiosks = plan.models.get(KIOSK);
  const marks = kiosks && kioskMarks(scene, place(kiosks), onLate);
  if (kiosks && marks) {
    own.add(marks.mesh);
    // The list of the models themselves belongs to these.
    copiesOf.set([...kiosks], [marks.mesh]);
  }
  const drop = (mesh: Mesh) => {
    shadows.removeShadowCaster(mesh, false);
    mesh.dispose(false, own.has(mesh));
    own.delete(mesh);
    borrowed.delete(mesh);
  };

  const take = (mesh: Mesh) => {
    borrowed.add(mesh);
    const material = mesh.material as PBRMaterial;
    // The pole of a lamp is too thin for a shadow: that of its shade alone would lie there like a stain. A road has none.
    if (shinesAtNight(material)) light(material);
    else if (!isRoad(mesh.name)) shadows.addShadowCaster(mesh, false);
  };
  const copy = (container: AssetContainer, path: string, placements: readonly ModelPlacement[]) => {
    const options = { name: `town ${path}`, matrices: place(placements), isStatic: true };
    const copies = instancedCopies(container, assets, options, tune);
    copiesOf.set(placements, copies);
    for (const mesh of copies) {
      // What is painted on a road would darken it.
      if (isRoad(path)) mesh.useVertexColors = false;
      take(mesh);
    }
    if (/nature-(grass|flower)/.test(path)) small.push(...copies);
  };
  const standIn = async (path: string, placements: readonly ModelPlacement[]) => {
    // Below a road lies a plain one.
    const block = modelSizes.has(path) ? standInFor(scene, path, place(placements)) : undefined;
    if (block) {
      shadows.addShadowCaster(block, false);
      own.add(block);
      copiesOf.set(placements, [block]);
    }
    const container = await assets.load(path);
    if (!container || isDisposed) return;
    if (block) drop(block);
    copy(container, path, placements);
    onLate();
  };

  const joined = new Map<PBRMaterial, JoinedBodies[]>();
  const bodiesFor = (material: PBRMaterial, vertices: number): JoinedBodies => {
    const all = joined.get(material) ?? [];
    joined.set(material, all);
    const last = all.at(-1);
    if (last && last.vertices + vertices <= MOST_VERTICES) return last;
    const next = new JoinedBodies();
    all.push(next);
    return next;
  };
  const join = (container: AssetContainer, placements: readonly ModelPlacement[]) => {
    const places = placements.map((placement) => Matrix.FromArray(matricesOf([placement])));
    for (const mesh of container.meshes) {
      const [positions, normals, indices] = [
        mesh.getVerticesData("position"),
        mesh.getVerticesData("normal"),
        mesh.getIndices(),
      ];
      if (!positions || !normals || !indices) continue;
      const source = mesh.material as PBRMaterial;
      const material = assets.surfaceOf(source, shinesAtNight(source), tune);
      const body = { positions, normals, indices, colors: mesh.getVerticesData("color") ?? undefined };
      const home = mesh.computeWorldMatrix(true);
      for (const [index, { id }] of placements.entries())
        bodiesFor(material, positions.length / 3).add(
          id,
          body,
          home.multiply(places[index]!).asArray(),
          source.albedoColor.asArray(),
        );
    }
  };
  const stand = async ([path, placements]: [string, readonly ModelPlacement[]]) => {
    const container = await assets.soon(path);
    if (isDisposed) return;
    if (!container) void standIn(path, placements);
    else if (placements.length < MANY && !container.skeletons.length && !isRoad(path)) join(container, placements);
    else copy(container, path, placements);
  };
  const standAll = async () => {
    await Promise.all([...plan.models].map(stand));
    if (isDisposed) return;
    for (const [material, bodies] of [...joined].flatMap(([one, all]) => all.map((some) => [one, some] as const))) {
      const { spans, ...data } = bodies.join();
      const mesh = new Mesh(`town ${material.name}`, scene);
      Object.assign(new VertexData(), data).applyToMesh(mesh);
      // As the models have it: which side of a triangle is the outer one.
      mesh.sideOrientation = PBRMaterial.CounterClockWiseSideOrientation;
      Object.assign(mesh, { material, receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
      mesh.freezeWorldMatrix();
      take(mesh);
      const pieces = new Sparse(mesh, data.positions, spans);
      pieces.hide(hidden);
      sparse.push(pieces);
    }
  };

  return {
    screens,
    moveLights: (moved) => roomLights.move(moved),
    setEditing: (isEditing) => roomLights.setEditing(isEditing),
    setSmall(areSeen) {
      for (const mesh of small) if (mesh.isEnabled() !== areSeen) mesh.setEnabled(areSeen);
    },
    ready: standAll(),
    setHour(hour) {
      dark = hour.night;
      for (const material of lamps) shine(material, dark);
      litMaterial.emissiveIntensity = 0.12 + 0.75 * dark;
      shadeGlass(panes, dark);
      marks?.setNight(dark);
      roomLights.set(hour);
      screens.setNight(dark);
    },
    hide(ids) {
      const touched = (id: string) => hidden.has(id) !== ids.has(id);
      const changed = new Set([...hidden, ...ids].filter(touched));
      if (!changed.size) return;
      hidden = ids;
      for (const [placements, copies] of copiesOf)
        if (placements.some(({ id }) => changed.has(id)))
          for (const mesh of copies) mesh.thinInstanceSetBuffer("matrix", place(placements), 16, true);
      for (const pieces of sparse) pieces.hide(ids);
      screens.hide(new Set(plan.screens.flatMap(({ id }, index) => (ids.has(id) ? [index] : []))));
    },
    dispose() {
      isDisposed = true;
      panes.dispose(false, true);
      roomLights.dispose();
      screens.dispose();
      for (const mesh of [...own, ...borrowed]) drop(mesh);
    },
  };
}
