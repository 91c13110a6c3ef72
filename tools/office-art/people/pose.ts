import type { Mesh } from "../kit/mesh.ts";
import { add, chain, mix, still, sub, times, turned, unit, type Quat, type Vec } from "../kit/vector.ts";
import type { Bone, Clip, Part } from "../kit/write.ts";
import { bones as ofPeople } from "./skeleton.ts";

type Placed = Map<string, { at: Vec; turn: Quat }>;

/** Where all bones are at one moment of a clip, in centimetres, as the engine computes it. */
export function poseAt({ turns, hips, seconds }: Clip, second: number, bones: readonly Bone[] = ofPeople): Placed {
  const rest = new Map(bones.map((bone) => [bone.name, bone]));
  const steps = hips.length - 1;
  const at = (second / seconds) * steps;
  const [from, to] = [Math.floor(at) % (steps + 1), Math.min(steps, Math.floor(at) + 1)];
  const share = at - Math.floor(at);
  const placed: Placed = new Map();
  for (const { name, parent, at: own } of bones) {
    const all = turns.get(name);
    const turn = all ? (unit4(all[from]!.map((value, part) => mix(value, all[to]![part]!, share)) as Quat)) : still;
    const above = parent ? placed.get(parent)! : null;
    placed.set(name, above
      ? { at: add(above.at, turned(sub(own, rest.get(parent!)!.at), above.turn)), turn: chain(above.turn, turn) }
      : { at: [own[0], mix(hips[from]!, hips[to]!, share), own[2]], turn });
  }
  return placed;
}
const unit4 = (q: Quat): Quat => {
  const size = Math.hypot(...q);
  return q.map((value) => value / size) as Quat;
};

/** The parts of a figure as they lie in this pose. */
export function posed(parts: readonly Part[], pose: Placed, bones: readonly Bone[] = ofPeople): Part[] {
  const placed = bones.map(({ name, at }) => ({ ...pose.get(name)!, rest: times(at, 0.01) }));
  const carry = (pull: NonNullable<Part["pull"]>[number], value: (bone: (typeof placed)[number]) => Vec): Vec =>
    pull.bones.reduce<Vec>((sum, bone, index) => add(sum, times(value(placed[bone]!), pull.shares[index]!)), [0, 0, 0]);
  return parts.map((part) => {
    const pulls = part.pull!;
    const mesh: Mesh = {
      ...part.mesh,
      points: part.mesh.points.map((point, index) => carry(pulls[index]!, ({ at, turn, rest: own }) => add(times(at, 0.01), turned(sub(point, own), turn)))),
      normals: part.mesh.normals.map((normal, index) => unit(carry(pulls[index]!, ({ turn }) => turned(normal, turn)))),
    };
    return { ...part, mesh };
  });
}
