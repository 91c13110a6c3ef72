import { DynamicTexture } from "@babylonjs/core/Materials/Textures/dynamicTexture.js";
import { stableUnit } from "../../domain/stable-unit.ts";
import type { Mesh, PBRMaterial } from "./engine.ts";

const SIZE = 512;
/** How much lawn one picture covers. */
const METRES = 8;
const [PATCHES, SPECKS, BLADES] = [14, 2600, 260] as const;

/** Lighter and darker marks on white: the lawn below gives the colour. The same at every start, and without a seam. */
function paint(context: CanvasRenderingContext2D): void {
  context.fillStyle = "#f4f4f4";
  context.fillRect(0, 0, SIZE, SIZE);
  const draw = (kind: string, index: number) => {
    const unit = (part: string) => stableUnit(`grass:${kind}:${index}:${part}`);
    return { x: unit("x") * SIZE, y: unit("y") * SIZE, size: unit("size"), tone: unit("tone") };
  };
  /** Whatever crosses an edge comes in again on the other side. */
  const wrapped = (x: number, y: number, reach: number, stroke: () => void) => {
    for (const across of [-SIZE, 0, SIZE])
      for (const down of [-SIZE, 0, SIZE]) {
        if (x + across < -reach || x + across > SIZE + reach || y + down < -reach || y + down > SIZE + reach) continue;
        context.save();
        context.translate(x + across, y + down);
        stroke();
        context.restore();
      }
  };
  const shade = (tone: number, strength: number) =>
    tone > 0.5 ? `rgba(255, 255, 255, ${strength})` : `rgba(70, 90, 60, ${strength})`;
  for (let index = 0; index < PATCHES; index++) {
    const { x, y, size, tone } = draw("patch", index);
    const reach = 40 + size * 90;
    wrapped(x, y, reach, () => {
      const soft = context.createRadialGradient(0, 0, 1, 0, 0, reach);
      soft.addColorStop(0, shade(tone, 0.045));
      soft.addColorStop(1, shade(tone, 0));
      context.fillStyle = soft;
      context.fillRect(-reach, -reach, 2 * reach, 2 * reach);
    });
  }
  for (let index = 0; index < SPECKS; index++) {
    const { x, y, size, tone } = draw("speck", index);
    wrapped(x, y, 3, () => {
      context.fillStyle = shade(tone, 0.16);
      context.fillRect(0, 0, 1 + size * 1.6, 1 + size * 1.6);
    });
  }
  context.lineCap = "round";
  for (let index = 0; index < BLADES; index++) {
    const { x, y, size, tone } = draw("blade", index);
    wrapped(x, y, 12, () => {
      context.strokeStyle = shade(tone * 0.7, 0.3);
      context.lineWidth = 1.1;
      context.beginPath();
      context.moveTo(0, 0);
      context.quadraticCurveTo((size - 0.5) * 3, -3, (size - 0.5) * 8, -4 - size * 5);
      context.stroke();
    });
  }
}

/** Lets grass grow on flat ground that has only its colours. */
export function growGrass(lawn: Mesh): void {
  const positions = lawn.getVerticesData("position");
  if (!positions?.length) return;
  lawn.setVerticesData(
    "uv",
    Array.from(positions).flatMap((value, index) => (index % 3 === 1 ? [] : [value / METRES])),
  );
  const texture = new DynamicTexture("town-grass", { width: SIZE, height: SIZE }, lawn.getScene(), true);
  Object.assign(texture, { wrapU: 1, wrapV: 1, anisotropicFilteringLevel: 4 });
  paint(texture.getContext() as CanvasRenderingContext2D);
  texture.update(false);
  (lawn.material as PBRMaterial).albedoTexture = texture;
}
