import { createHash } from "node:crypto";
import { globSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { officeModelSizes, type OfficeModelPath } from "../../src/components/workspace/community/agent-office/domain/model-sizes.ts";
import about from "../../package.json" with { type: "json" };
import { catalogue } from "./pictures/catalogue.ts";
import { people } from "./people/people.ts";
import { rooms } from "./recipes.ts";

/** One file of the office's art, and everything that it is made of, as a digest. */
export type Piece =
  | { kind: "model"; file: string; key: string; path: OfficeModelPath; room: string }
  | { kind: "person" | "animal" | "clips" | "texture" | "drawing" | "picture"; file: string; key: string; name: string };

const here = fileURLToPath(new URL(".", import.meta.url));
const digests = new Map<string, string>();
const digest = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 24);
/** What files below this folder hold, by their names or patterns. */
function contentOf(...patterns: string[]): string {
  const id = patterns.join(" ");
  if (!digests.has(id)) {
    const files = globSync(patterns, { cwd: here }).toSorted();
    digests.set(id, digest(files.map((file) => `${file}\n${readFileSync(here + file, "utf8")}`).join("\n")));
  }
  return digests.get(id)!;
}
const { "@gltf-transform/core": writer, meshoptimizer, "@jsquash/webp": encoder } = about.devDependencies;
const kit = () => contentOf("kit/*.ts", "palette.ts") + writer + meshoptimizer;

const models = "models/agent-office/";
export const catalogueFile = (id: string) => `images/agent-office/catalog/${id}.${catalogue[id]?.format ?? "svg"}`;

/** Where the shade that a model throws on the floor waits to be put together with the others. */
export const shadeFile = (path: string) => `${path.replaceAll("/", "-")}.shade`;

export function artPieces(): Piece[] {
  const things = Object.entries(rooms).flatMap(([room, { models: own, shade }]) => {
    const sources = kit() + contentOf(room, `${room.split("/")[0]}/pieces.ts`, "things/pieces.ts");
    return (Object.keys(own) as OfficeModelPath[]).map((path): Piece => ({
      kind: "model",
      path,
      room,
      file: `${models}${path}.glb`,
      key: digest(sources + officeModelSizes[path].join() + JSON.stringify(shade)),
    }));
  });
  const body = kit() + contentOf("people/{figure,head,wardrobe,skeleton}.ts");
  const moves = kit() + contentOf("people/{clips,moves,stance,skeleton}.ts");
  const piece = (kind: Exclude<Piece["kind"], "model">, name: string, file: string, key: string): Piece => ({ kind, name, file, key });
  return [
    ...things,
    ...Object.entries(people).map(([name, look]) => piece("person", name, `${models}${name}.glb`, digest(body + JSON.stringify(look)))),
    piece("animal", "cat", `${models}cat.glb`, digest(kit() + contentOf("animals.ts"))),
    piece("animal", "shiba-inu", `${models}animals/shiba-inu.glb`, digest(kit() + contentOf("animals.ts"))),
    piece("clips", "office-actions", `${models}office-actions.glb`, digest(moves)),
    piece("clips", "modular-extra-animations", `${models}modular-extra-animations.glb`, digest(moves)),
    ...["carpet-grid", "ceramic-tiles", "rubber-tiles", "monitor-pet"].map((name) =>
      piece("texture", name, `textures/agent-office/${name}.webp`, digest(contentOf("pictures/textures.ts", "palette.ts") + encoder)),
    ),
    ...["images/agent-office/catalog/unavailable.svg", `${models}exterior/coffee-kiosk-mark.svg`].map((file) =>
      piece("drawing", file, file, digest(contentOf("pictures/textures.ts", "palette.ts"))),
    ),
  ];
}

/** The catalogue's pictures show the finished models, so each depends on the bytes of those that it shows. */
export function picturePieces(bytesOf: (file: string) => Buffer): Piece[] {
  const sources = contentOf("pictures/draw.ts", "pictures/catalogue.ts", "palette.ts", "kit/*.ts") + encoder;
  return Object.entries(catalogue).map(([id, { models: shown = [] }]) => {
    const files = shown.map(({ file }) => digest(bytesOf(`${models}${file}.glb`).toString("latin1")));
    return { kind: "picture", name: id, file: catalogueFile(id), key: digest(sources + files.join()) };
  });
}
