import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { DynamicTexture } from "@babylonjs/core/Materials/Textures/dynamicTexture.js";
import { publicAsset } from "#src/utils/public-asset.ts";
import { Mesh, VertexData, type Scene } from "./engine.ts";

export const KIOSK = "models/agent-office/exterior/coffee-kiosk.glb";
const MARK = "models/agent-office/exterior/coffee-kiosk-mark.svg";
/** On the board above its counter, where the kiosk's model is empty. */
const BOARD = { y: 3.14, z: 1.378, width: 1.5, height: 0.47 } as const;
const [WIDE, HIGH] = [512, 160];

/** The cup on each coffee kiosk, from near and at night as well. Without its picture the board stays empty. */
export function kioskMarks(
  scene: Scene,
  places: Float32Array,
  onShown: () => void,
): { mesh: Mesh; setNight(night: number): void } {
  const texture = new DynamicTexture("town-kiosk-mark", { width: WIDE, height: HIGH }, scene, true);
  texture.hasAlpha = true;
  const picture = new Image();
  picture.src = publicAsset(MARK);
  const [right, up] = [BOARD.width / 2, BOARD.height / 2];
  const mesh = new Mesh("town-kiosk-mark", scene);
  Object.assign(new VertexData(), {
    positions: [-right, -up, 0, right, -up, 0, right, up, 0, -right, up, 0].map(
      (value, index) => value + [0, BOARD.y, BOARD.z][index % 3]!,
    ),
    normals: [0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1],
    uvs: [0, 0, 1, 0, 1, 1, 0, 1],
    indices: [0, 1, 2, 0, 2, 3],
  }).applyToMesh(mesh);
  const material = new StandardMaterial("town-kiosk-mark", scene);
  Object.assign(material, { disableLighting: true, emissiveTexture: texture, opacityTexture: texture });
  material.backFaceCulling = false;
  Object.assign(mesh, { material, isPickable: false, alwaysSelectAsActiveMesh: true });
  mesh.thinInstanceSetBuffer("matrix", places, 16, true);
  mesh.setEnabled(false);
  const show = () => {
    if (mesh.isDisposed()) return;
    texture.getContext().drawImage(picture, 0, 0, WIDE, HIGH);
    texture.update(true);
    mesh.setEnabled(true);
    onShown();
  };
  void picture.decode().then(show, () => undefined);
  return { mesh, setNight: (night) => void (texture.level = 0.42 + 0.48 * night) };
}
