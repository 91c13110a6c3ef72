import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { NodeIO } from "@gltf-transform/core";
import { renameSync } from "#platform/rename.ts";
import { animals } from "./animals.ts";
import { bounds, move, turn, type Mesh } from "./kit/mesh.ts";
import { groundShade, shade } from "./kit/shade.ts";
import type { Vec } from "./kit/vector.ts";
import { writeClips, writeFigure, writeThing, type Part } from "./kit/write.ts";
import { clips, streetClips } from "./people/clips.ts";
import { figure } from "./people/figure.ts";
import { people } from "./people/people.ts";
import { bones } from "./people/skeleton.ts";
import { catalogue } from "./pictures/catalogue.ts";
import { draw } from "./pictures/draw.ts";
import { drawings, textures } from "./pictures/textures.ts";
import { webp } from "./pictures/webp.ts";
import { shadeFile, type Piece } from "./pieces.ts";
import { modelParts, rooms } from "./recipes.ts";

const { out, shades } = workerData as { out: string; shades: string };
/** People's shade lies in folds and below chins, not in corners of half a metre. */
const skinShade = { edge: 9, reach: 0.14, floor: false, deep: [0.55, 0.47, 0.46] as Vec };

function saveShade(path: string, parts: Part[]) {
  const meshes = parts.map(({ mesh }) => mesh);
  const { low, high } = bounds(meshes);
  writeFileSync(join(shades, shadeFile(path)), groundShade(meshes, high[0] - low[0] + 0.7, high[2] - low[2] + 0.7));
}

/** The parts of a finished model, as its file has them. */
async function read(file: string): Promise<Part[]> {
  const document = await new NodeIO().readBinary(readFileSync(join(out, "models/agent-office", `${file}.glb`)));
  return document.getRoot().listMeshes().flatMap((mesh) =>
    mesh.listPrimitives().map((primitive): Part => {
      const triples = (name: string) => {
        const own = primitive.getAttribute(name)!;
        return Array.from({ length: own.getCount() }, (_, index) => own.getElement<Vec>(index, [0, 0, 0]));
      };
      const corners = primitive.getIndices()!.getArray()!;
      const triangles = Array.from({ length: corners.length / 3 }, (_, index) => Array.from(corners.slice(index * 3, index * 3 + 3)) as [number, number, number]);
      const material = primitive.getMaterial()!;
      const [red, green, blue] = material.getBaseColorFactor();
      const tints = triples("COLOR_0").map(([r, g, b]): Vec => [r * red, g * green, b * blue]);
      const paint = material.getName().startsWith("light") || material.getName() === "lamp-light" ? "light-paper" : material.getDoubleSided() ? "green-paper" : "person";
      return { paint: paint === "person" ? "person" : paint, mesh: { points: triples("POSITION"), normals: triples("NORMAL"), tints: paint === "person" ? tints : tints.map(unpapered), triangles } };
    }),
  );
}
/** The colours above stand in the tints already, so the paper below them must not count again. */
const paper: Vec = [0.964686, 0.938686, 0.879622];
const unpapered = (tint: Vec): Vec => tint.map((value, axis) => value / paper[axis]!) as Vec;

async function picture(id: string): Promise<Uint8Array> {
  const { models = [], drawn, from, format } = catalogue[id]!;
  const shown: Part[] = [];
  for (const { file, at = [0, 0, 0], turned = 0 } of models) {
    const place = (mesh: Mesh) => move(turned ? turn(mesh, "y", turned) : mesh, ...(at as Vec));
    for (const one of await read(file)) shown.push({ ...one, mesh: place(one.mesh) });
  }
  if (drawn) shown.push(...shade(drawn()));
  const made = webp(draw(shown, { width: 320, height: 240, ...(from ? { from } : {}) }), 82);
  if (format) return made;
  const inside = `<image width="160" height="120" href="data:image/webp;base64,${Buffer.from(made).toString("base64")}"/>`;
  return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 120">${inside}</svg>`);
}

async function bake(piece: Piece): Promise<Uint8Array> {
  if (piece.kind === "model") {
    const { path, room } = piece;
    const { models, shade: how = {} } = rooms[room]!;
    const parts = shade(modelParts(path, models[path]!), how);
    saveShade(path, parts);
    return writeThing(path.split("/").at(-1)!, parts);
  }
  const { name } = piece;
  if (piece.kind === "person") return writeFigure(name, shade(figure(people[name]!), skinShade), bones);
  if (piece.kind === "animal") {
    const { parts, bones: own, clips: moves } = animals[name]!;
    return writeFigure(name, shade(parts(), { ...skinShade, edge: 9, reach: 0.1 }), own, moves);
  }
  if (piece.kind === "clips") return writeClips(name === "office-actions" ? clips : streetClips, bones);
  if (piece.kind === "texture") return webp(textures[name]!(), name === "monitor-pet" ? "lossless" : 78);
  if (piece.kind === "drawing") return Buffer.from(drawings[name]!);
  return picture(name);
}

async function save(piece: Piece): Promise<void> {
  const file = join(out, piece.file);
  mkdirSync(dirname(file), { recursive: true });
  // Whole or not at all: a build that was broken off mustn't leave half a chair.
  writeFileSync(`${file}.part`, await bake(piece));
  renameSync(`${file}.part`, file);
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker, not a window
  parentPort!.postMessage(piece.file);
}
parentPort!.on("message", (piece: Piece) => void save(piece));
