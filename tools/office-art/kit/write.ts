import { Document, NodeIO, type Accessor, type Material, type Node } from "@gltf-transform/core";
import { surfaceOf, type Paint } from "../palette.ts";
import { join, type Mesh } from "./mesh.ts";
import { sub, type Quat, type Vec } from "./vector.ts";

export interface Part {
  paint: Paint;
  mesh: Mesh;
  /** The material's name, where the scene looks for one of its own. */
  material?: string;
  /** Parts that the scene hides or moves by name lie in nodes of their own. */
  node?: string;
  /** For each point four bones and how much they pull. */
  pull?: { bones: number[]; shares: number[] }[];
}
export interface Bone {
  name: string;
  parent: string | null;
  at: Vec;
}
/** A clip: for each bone its turns at equal steps of time, and the height of the hips. */
export interface Clip {
  name: string;
  seconds: number;
  turns: Map<string, Quat[]>;
  hips: number[];
}

const io = new NodeIO();
function start() {
  const document = new Document();
  const buffer = document.createBuffer();
  const numbers = (type: "SCALAR" | "VEC3" | "VEC4" | "MAT4", array: Parameters<Accessor["setArray"]>[0], isNormalized = false) =>
    document.createAccessor().setType(type).setArray(array).setNormalized(isNormalized).setBuffer(buffer);
  return { document, scene: document.createScene(), numbers };
}
type Made = ReturnType<typeof start>;

function addParts({ document, numbers }: Made, parts: Part[], root: Node) {
  const materials = new Map<string, Material>();
  for (const group of Map.groupBy(parts, (part) => `${part.node}/${part.material ?? part.paint}`).values()) {
    const { paint, material: called = paint, node = called } = group[0]!;
    const { colour, roughness, metalness } = surfaceOf(paint);
    const material = materials.get(called) ?? document.createMaterial(called).setBaseColorFactor([...colour, 1]);
    material.setRoughnessFactor(roughness).setMetallicFactor(metalness).setDoubleSided(paint.startsWith("green"));
    materials.set(called, material);
    const whole = join(group.map((part) => part.mesh));
    const triangles = whole.triangles.flat();
    // Sixteen bits: dark cloth would show steps with eight.
    const tints = Uint16Array.from(whole.tints.flat(), (value) => Math.round(Math.min(1, value) * 65535));
    const isLarge = whole.points.length > 65535;
    const primitive = document.createPrimitive().setMaterial(material);
    primitive.setIndices(numbers("SCALAR", isLarge ? new Uint32Array(triangles) : new Uint16Array(triangles)));
    primitive.setAttribute("POSITION", numbers("VEC3", new Float32Array(whole.points.flat())));
    primitive.setAttribute("NORMAL", numbers("VEC3", new Float32Array(whole.normals.flat())));
    primitive.setAttribute("COLOR_0", numbers("VEC3", tints, true));
    const pull = group.flatMap((part) => part.pull ?? []);
    if (pull.length) {
      const shares = Uint8Array.from(pull.flatMap((one) => one.shares), (share) => Math.round(share * 255));
      primitive.setAttribute("JOINTS_0", numbers("VEC4", new Uint8Array(pull.flatMap((one) => one.bones))));
      primitive.setAttribute("WEIGHTS_0", numbers("VEC4", shares, true));
    }
    root.addChild(document.createNode(node).setMesh(document.createMesh(called).addPrimitive(primitive)));
  }
}

/** Bones are in centimetres below a node of scale 0.01, as the props that hang on them expect. Skins are in metres. */
function addBones({ document }: Made, bones: Bone[], root: { addChild(child: Node): unknown }) {
  const armature = document.createNode("Armature").setScale([0.01, 0.01, 0.01]);
  root.addChild(armature);
  const nodes = new Map<string, Node>();
  for (const { name, parent, at } of bones) {
    const from = bones.find((bone) => bone.name === parent)?.at ?? [0, 0, 0];
    nodes.set(name, document.createNode(name).setTranslation(sub(at, from)));
    (parent ? nodes.get(parent)! : armature).addChild(nodes.get(name)!);
  }
  return nodes;
}

function addClips({ document, numbers }: Made, clips: Clip[], nodes: Map<string, Node>) {
  for (const { name, seconds, turns, hips } of clips) {
    const animation = document.createAnimation(name);
    const timeline = (count: number) => numbers("SCALAR", Float32Array.from({ length: count }, (_, step) => (step / (count - 1)) * seconds));
    const [whole, ends] = [timeline(hips.length), timeline(2)];
    const track = (bone: string, path: "rotation" | "translation", input: Accessor, output: Accessor) => {
      const sampler = document.createAnimationSampler().setInput(input).setOutput(output);
      const channel = document.createAnimationChannel().setTargetNode(nodes.get(bone)!).setTargetPath(path);
      animation.addSampler(sampler).addChannel(channel.setSampler(sampler));
    };
    for (const [bone, all] of turns) {
      const isStill = all.every((turn) => turn.every((value, part) => Math.abs(value - all[0]![part]!) < 1e-4));
      const keys = isStill ? [all[0]!, all[0]!] : all;
      const values = Int16Array.from(keys.flat(), (value) => Math.round(value * 32767));
      track(bone, "rotation", isStill ? ends : whole, numbers("VEC4", values, true));
    }
    const [x, , z] = nodes.get("Hips")!.getTranslation();
    track("Hips", "translation", whole, numbers("VEC3", new Float32Array(hips.flatMap((height) => [x, height, z]))));
  }
}

export function writeThing(name: string, parts: Part[]): Promise<Uint8Array> {
  const made = start();
  const root = made.document.createNode(name);
  made.scene.addChild(root);
  addParts(made, parts, root);
  return io.writeBinary(made.document);
}

export function writeFigure(name: string, parts: Part[], bones: Bone[], clips: Clip[] = []): Promise<Uint8Array> {
  const made = start();
  const root = made.document.createNode(name);
  made.scene.addChild(root);
  const skin = made.document.createSkin(name);
  const nodes = addBones(made, bones, root);
  for (const node of nodes.values()) skin.addJoint(node);
  const backwards = bones.flatMap(({ at: [x, y, z] }) => [100, 0, 0, 0, 0, 100, 0, 0, 0, 0, 100, 0, -x, -y, -z, 1]);
  skin.setInverseBindMatrices(made.numbers("MAT4", new Float32Array(backwards)));
  addParts(made, parts, root);
  for (const node of root.listChildren()) if (node.getMesh()) node.setSkin(skin);
  addClips(made, clips, nodes);
  return io.writeBinary(made.document);
}

export function writeClips(clips: Clip[], bones: Bone[]): Promise<Uint8Array> {
  const made = start();
  addClips(made, clips, addBones(made, bones, made.scene));
  return io.writeBinary(made.document);
}
