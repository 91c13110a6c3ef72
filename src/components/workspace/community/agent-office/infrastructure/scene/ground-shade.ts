import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { Texture } from "@babylonjs/core/Materials/Textures/texture.js";
import { turnedOffset } from "../../domain/geometry.ts";
import { officeModelSizes } from "../../domain/model-sizes.ts";
import { publicAsset } from "#src/utils/public-asset.ts";
import { linear, look } from "../look/light.ts";
import type { SceneAssets } from "./assets.ts";
import { Mesh, VertexData, type Scene } from "./engine.ts";
import type { Span } from "./plan/joined.ts";
import type { ModelPlacement } from "./plan/world.ts";

/** How the picture with all shades is divided, and how far each reaches beyond its model. */
const [COLUMNS, BEYOND] = [10, 0.35];
const models = new Map(Object.entries(officeModelSizes).map(([path, size], index) => [path, { size, index }]));
const ROWS = Math.ceil(models.size / COLUMNS);
/** Above rugs, below the light of lamps. What stands higher hangs on a wall. */
const [ABOVE_FLOOR, HIGHEST] = [0.021, 0.1];

/** What each thing darkens on the floor around its feet: with it nothing floats, whatever throws a shadow. */
export function groundShade(scene: Scene, assets: SceneAssets, all: ReadonlyMap<string, readonly ModelPlacement[]>) {
  const [positions, normals, uvs, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
  const spans = new Map<string, Span[]>();
  for (const [url, placements] of all) {
    const known = models.get(url.replace("models/agent-office/", "").replace(".glb", ""));
    // Grass that darkens the grass around it looks like a stain, and a road throws no shade.
    if (!known || /nature-grass|city-road/.test(url)) continue;
    const [left, top] = [known.index % COLUMNS, Math.floor(known.index / COLUMNS)];
    for (const { id, x, y, z, rotationY, scale } of placements) {
      if (y > HIGHEST) continue;
      const first = positions.length / 3;
      for (const [across, down] of [
        [-1, -1],
        [1, -1],
        [1, 1],
        [-1, 1],
      ] as const) {
        const [wide, deep] = [known.size[0] / 2 + BEYOND, known.size[2] / 2 + BEYOND];
        const corner = turnedOffset(across * wide * scale[0], down * deep * scale[2], rotationY);
        positions.push(x + corner.x, y + ABOVE_FLOOR, z + corner.z);
        normals.push(0, 1, 0);
        uvs.push((left + (across + 1) / 2) / COLUMNS, 1 - (top + (down + 1) / 2) / ROWS);
      }
      indices.push(first, first + 1, first + 2, first, first + 2, first + 3);
      spans.set(id, [...(spans.get(id) ?? []), [first * 3, first * 3 + 12]]);
    }
  }
  const mesh = new Mesh("town-shade", scene);
  Object.assign(new VertexData(), { positions, normals, uvs, indices }).applyToMesh(mesh);
  const material = assets.shared("ground-shade", () => {
    const made = new StandardMaterial("ground-shade", scene);
    const texture = new Texture(publicAsset("textures/agent-office/ground-shade.webp"), scene);
    texture.getAlphaFromRGB = true;
    made.emissiveColor = linear("#35291F");
    Object.assign(made, { disableLighting: true, backFaceCulling: false, opacityTexture: texture, alpha: look.ground });
    return made;
  });
  Object.assign(mesh, { material, isPickable: false, alwaysSelectAsActiveMesh: true });
  return { mesh, positions, spans };
}
