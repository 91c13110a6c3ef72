import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { DynamicTexture } from "@babylonjs/core/Materials/Textures/dynamicTexture.js";
import { OFFICE_RESTROOM_DEPTH, OFFICE_RESTROOM_ENTRY_X_OFFSET } from "../../domain/dimensions.ts";
import type { OfficeRoomLayout } from "../../domain/room-layout.ts";
import { Mesh, VertexData, type Scene } from "./engine.ts";

/** Understood in every language. */
const LABEL = "WC";
const [WIDE, HIGH] = [1.4, 0.35];

/** On the restroom's front, beside its door, readable at night as well. */
export class RestroomSign {
  readonly #mesh: Mesh;

  constructor(scene: Scene) {
    const texture = new DynamicTexture("town-restroom-sign", { width: 512, height: 128 }, scene, true);
    const context = texture.getContext() as CanvasRenderingContext2D;
    context.fillStyle = "#17383A";
    context.fillRect(0, 0, 512, 128);
    Object.assign(context, { strokeStyle: "#9DD8D1", lineWidth: 8 });
    context.strokeRect(4, 4, 504, 120);
    const font = "700 72px system-ui, sans-serif";
    Object.assign(context, { fillStyle: "#F5FFFC", font, textAlign: "center", textBaseline: "middle" });
    context.fillText(LABEL, 256, 68);
    texture.update(true);
    const material = new StandardMaterial("town-restroom-sign", scene);
    Object.assign(material, { disableLighting: true, emissiveTexture: texture, backFaceCulling: false });
    const [right, up] = [WIDE / 2, HIGH / 2];
    this.#mesh = new Mesh("town-restroom-sign", scene);
    Object.assign(new VertexData(), {
      positions: [-right, -up, 0, right, -up, 0, right, up, 0, -right, up, 0],
      normals: [0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1],
      uvs: [0, 0, 1, 0, 1, 1, 0, 1],
      indices: [0, 1, 2, 0, 2, 3],
    }).applyToMesh(this.#mesh);
    Object.assign(this.#mesh, { material, isPickable: false });
  }

  setRoom({ restroomCenterX: x, restroomCenterZ: z }: OfficeRoomLayout): void {
    const besideDoor = OFFICE_RESTROOM_ENTRY_X_OFFSET - 0.6 - 0.2 - WIDE / 2;
    this.#mesh.position.set(x + besideDoor, 0.95, z + OFFICE_RESTROOM_DEPTH / 2 + 0.03);
  }

  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
