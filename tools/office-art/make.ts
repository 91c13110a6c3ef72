import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { officeModelSizes } from "../../src/components/workspace/community/agent-office/domain/model-sizes.ts";
import { copyWhole, openSharedMemory, sharedMemory } from "../shared-memory.ts";
import { artPieces, picturePieces, shadeFile, type Piece } from "./pieces.ts";
import { webp } from "./pictures/webp.ts";

/** All pieces of the office's art stand below this folder as the pages ask for them. */
export const artFolder = fileURLToPath(new URL("../../out/office-art/files/", import.meta.url));
const shades = join(artFolder, "../shades");
const memory = join(artFolder, "../made.json");

/** What any work tree of this computer has made: a whole house takes minutes, and each new tree needs it. */
const madeHere = sharedMemory("office-art");
const manyPieces = 20;

/** Where a piece stands, with the shade that belongs to it, and where all trees find both. */
const placesOf = (piece: Piece): [own: string, shared: string][] => {
  const shared = join(madeHere, `${piece.key} ${piece.file.replaceAll("/", " ")}`);
  const shade: [string, string][] = piece.kind === "model" ? [[join(shades, shadeFile(piece.path)), `${shared}.shade`]] : [];
  return [...shade, [join(artFolder, piece.file), shared]];
};

/** Gives each worker its next piece until none is left. */
async function bakeAll(pieces: readonly Piece[], onDone: (piece: Piece) => void): Promise<void> {
  // What takes longest comes first, so that nobody waits for the last one.
  const heavy = (piece: Piece) => ["person", "animal", "model"].indexOf(piece.kind) >>> 0;
  const waiting = pieces.toSorted((one, other) => heavy(one) - heavy(other)).values();
  const bake = async () => {
    const worker = new Worker(new URL("baker.ts", import.meta.url), { workerData: { out: artFolder, shades } });
    try {
      for (const piece of waiting) {
        // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a worker, not a window
        worker.postMessage(piece);
        // An error of the worker rejects this, too.
        await once(worker, "message").catch((error: unknown) => {
          throw new Error(`${piece.file} can't be made`, { cause: error });
        });
        onDone(piece);
      }
    } finally {
      await worker.terminate();
    }
  };
  await Promise.all(Array.from({ length: Math.min(availableParallelism(), pieces.length) }, bake));
}

/** One picture with the floor shade of all models, in cells of 64 × 64, and a table that says which is whose. */
function writeShades(): void {
  const models = Object.keys(officeModelSizes);
  const [cell, columns] = [64, 10];
  const [width, height] = [cell * columns, cell * Math.ceil(models.length / columns)];
  const data = new Uint8ClampedArray(width * height * 4);
  for (const [index, model] of models.entries()) {
    const values = readFileSync(join(shades, shadeFile(model)));
    const [left, top] = [(index % columns) * cell, Math.floor(index / columns) * cell];
    for (let at = 0; at < cell * cell; at++) {
      const value = values[at]!;
      data.set([value, value, value, 255], ((top + Math.floor(at / cell)) * width + left + (at % cell)) * 4);
    }
  }
  const table = { cell, columns, rows: height / cell, beyond: 0.35, models };
  const folder = join(artFolder, "textures/agent-office");
  writeFileSync(join(folder, "ground-shade.webp"), webp({ width, height, data }, "lossless"));
  writeFileSync(join(folder, "ground-shade.json"), `${JSON.stringify(table)}\n`);
}

const listed = () => globSync("**/*.*", { cwd: artFolder }).map((file) => file.replaceAll("\\", "/")).toSorted();

/** Makes what is missing or has changed, and answers the files of the whole. */
export async function makeOfficeArt(): Promise<string[]> {
  mkdirSync(artFolder, { recursive: true });
  mkdirSync(shades, { recursive: true });
  const made: Record<string, string> = existsSync(memory) ? JSON.parse(readFileSync(memory, "utf8")) : {};
  const stateOf = ({ file, key }: Piece) => `${key} ${existsSync(join(artFolder, file)) ? statSync(join(artFolder, file)).size : 0}`;
  const renew = async (pieces: Piece[]) => {
    const changed = pieces.filter((piece) => made[piece.file] !== stateOf(piece) || (piece.kind === "model" && !existsSync(join(shades, shadeFile(piece.path)))));
    const remember = (piece: Piece) => {
      made[piece.file] = stateOf(piece);
      writeFileSync(memory, JSON.stringify(made));
    };
    // CI takes nobody's word for anything.
    const waiting = changed.filter((piece) => {
      const isThere = !process.env["CI"] && placesOf(piece).every(([own, shared]) => copyWhole(shared, own));
      if (isThere) remember(piece);
      return !isThere;
    });
    if (waiting.length > manyPieces)
      process.stderr.write(`The office's ${waiting[0]?.kind === "picture" ? "pictures" : "furniture and people"} are drawn, once on this computer. That takes a minute or more.\n`);
    await bakeAll(waiting, remember);
    for (const [own, shared] of pieces.flatMap(placesOf)) if (!existsSync(shared)) copyWhole(own, shared);
    return changed.length;
  };
  try {
    openSharedMemory(madeHere);
  } catch {
    // A home that can't be written costs another making, nothing else.
  }
  const pieces = artPieces();
  const changed = await renew(pieces);
  const pictures = picturePieces((file) => readFileSync(join(artFolder, file)));
  await renew(pictures);
  const shadeNames = ["webp", "json"].map((ending) => `textures/agent-office/ground-shade.${ending}`);
  if (changed || shadeNames.some((file) => !existsSync(join(artFolder, file)))) writeShades();

  const wanted = new Set([...pieces, ...pictures].map(({ file }) => file).concat(shadeNames, "office-assets.json"));
  for (const file of listed()) if (!wanted.has(file)) rmSync(join(artFolder, file));
  const files = [...wanted].filter((file) => file !== "office-assets.json").toSorted();
  const assets = files.map((path) => {
    const bytes = readFileSync(join(artFolder, path));
    if (!bytes.length) throw new Error(`${path} is empty. Remove ${dirname(artFolder)} and build again.`);
    return { path, bytes: bytes.length, sha256: createHash("sha256").update(bytes).digest("hex") };
  });
  writeFileSync(join(artFolder, "office-assets.json"), `${JSON.stringify({ version: 1, assets })}\n`);
  return listed();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const start = performance.now();
  const files = await makeOfficeArt();
  const bytes = files.reduce((sum, file) => sum + statSync(join(artFolder, file)).size, 0);
  process.stdout.write(`${files.length} files, ${(bytes / 2 ** 20).toFixed(1)} MiB, ${((performance.now() - start) / 1000).toFixed(1)} s\n`);
}
