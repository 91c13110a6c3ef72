import {
  count,
  dictionary,
  filledText,
  flag,
  finite,
  list,
  optional,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { type Device, keptFor } from "../device.ts";
import { indexed } from "../endpoints/file-index.ts";
import { PEOPLE } from "../files/device-files.ts";
import { isMirrored, sceneOf } from "../files/drawn/draw.ts";
import { hiddenJson } from "../files/hidden-json.ts";
import { type Box, FACES, SEEDS, VOICES } from "./faces.ts";

const cluster = record({
  id: count,
  type: text(8),
  name: text(200),
  relationship: text(200),
  hidden: flag,
  cover: optional(count),
});
export type Cluster = ReadBy<typeof cluster>;
const link = record({ voice: count, face: count, name: filledText(50), revision: count, updated: finite });
export type Link = ReadBy<typeof link>;

const ids = dictionary(count, 200_000);
const kept = record({
  next: count,
  clusters: list(cluster),
  moved: ids,
  merged: ids,
  links: list(link),
  voices: list(record({ id: count, name: text(50) })),
});

/** Somebody in one picture, who may be there twice once two people were taken for one. */
export type Face = {
  id: number;
  ids: number[];
  fileId: number;
  path: string;
  name: string;
  takenAt: number;
  boxes: Box[];
};

const records = keptFor((device) =>
  hiddenJson(device.files, PEOPLE, kept, () => ({
    next: 100,
    clusters: inLanguageOf(device, SEEDS).map(({ relationship = "", hidden = false, ...seed }) => ({
      ...seed,
      relationship,
      hidden,
    })),
    moved: {},
    merged: {},
    links: inLanguageOf(device, VOICES).flatMap(({ id, name, face }) =>
      face ? [{ voice: id, face, name, revision: 1, updated: device.world.now() }] : [],
    ),
    voices: inLanguageOf(device, VOICES).map(({ id, name }) => ({ id, name })),
  })),
);

/** The same for a picture for ever, wherever it lies. */
function numberOf(name: string): number {
  let number = 7;
  for (const letter of name) number = (number * 131 + (letter.codePointAt(0) ?? 0)) % 2 ** 40;
  return number + 1;
}

const MOST_IN_ONE = 4;
const mirrored = ([x1, y1, x2, y2]: Box): Box => [1 - x2, y1, 1 - x1, y2];

const known = keptFor(() => ({ files: -1, change: -1, faces: Promise.resolve(new Map<number, Face[]>()) }));

/** Whom the device knows by their faces, with all that was changed since it found them. */
export async function peopleOf(device: Device) {
  const { value, save } = records(device);
  const cache = known(device);
  const everything = await device.files.everything();
  if (cache.files !== everything.version || cache.change !== changes(device).count) {
    cache.files = everything.version;
    cache.change = changes(device).count;
    cache.faces = findFaces(device);
  }
  const faces = await cache.faces;
  return {
    clusters: value.clusters.filter(({ id }) => faces.has(id)),
    links: value.links,
    voices: value.voices,
    facesOf: (id: number): readonly Face[] => faces.get(id) ?? [],
    find: (id: string | number) => value.clusters.find((one) => one.id === Number(id) && faces.has(one.id)),
    make: (type: string, name: string): Cluster => {
      const made = { id: value.next++, type, name, relationship: "", hidden: false };
      value.clusters.push(made);
      return made;
    },
    move: (face: Face, to: number) => {
      for (const id of face.ids) value.moved[String(id)] = to;
    },
    merge: (from: number, to: number) => void (value.merged[String(from)] = to),
    changed: () => {
      changes(device).count++;
      save();
    },
  };
}

const changes = keptFor(() => ({ count: 0 }));

async function findFaces(device: Device): Promise<Map<number, Face[]>> {
  const { moved, merged } = records(device).value;
  const found = new Map<number, Face[]>();
  const end = (id: number): number => {
    const next = merged[String(id)];
    return next === undefined ? id : end(next);
  };
  for (const entry of (await indexed(device, { types: [1] })).toReversed()) {
    const picture = device.files.drawn?.find(entry.path);
    const there = picture && FACES[sceneOf(picture)];
    if (!picture || !there) continue;
    const fileId = numberOf(picture.name);
    const turned = (box: Box) => (isMirrored(picture) ? mirrored(box) : box);
    for (const [slot, [who = 0, box]] of there.entries()) {
      const id = fileId * MOST_IN_ONE + slot;
      const cluster = end(moved[String(id)] ?? who);
      const faces = found.get(cluster) ?? [];
      const before = faces.at(-1);
      if (before?.fileId === fileId) {
        before.ids.push(id);
        before.boxes.push(turned(box));
      } else {
        const { path, filename: name, created_at: takenAt } = entry;
        faces.push({ id, ids: [id], fileId, path, name, takenAt, boxes: [turned(box)] });
      }
      found.set(cluster, faces);
    }
  }
  return found;
}
