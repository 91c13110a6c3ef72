import type { Point } from "./geometry.ts";
import type { OfficeWallDisplayMode } from "./spatial-object.ts";

/** How an office is furnished. The same record serves editor, drafts, validation and scene. */
export interface TownLayout {
  schemaVersion: 1;
  id: string;
  ownerId: string | null;
  name: string;
  kind: "system" | "custom";
  revision: number;
  sourceLayoutId?: string;
  bounds: TownLayoutBounds;
  gridSize: number;
  objects: TownLayoutObject[];
  rugs: TownLayoutRug[];
  createdAt?: string;
  updatedAt?: string;
}
export interface TownLayoutBounds {
  minX: number;
  maxX: number;
  minZ: number;
  maxZ: number;
}
export interface TownLayoutObject {
  id: string;
  definitionId: string;
  position: Point;
  rotationY: number;
  scale?: Point;
  wallDisplayMode?: OfficeWallDisplayMode;
  groupId?: string;
  groupRoot?: true;
  /** A mark of old layouts. It no longer keeps anybody from editing. */
  locked?: boolean;
  /** Placed and kept by the system: houses, trees, fences, street lights. */
  systemManaged?: boolean;
  /** Placed by the system, but the user may change it. */
  editable?: boolean;
}
export interface TownLayoutRug {
  id: string;
  styleId: string;
  position: Point;
  rotationY: number;
  width: number;
  depth: number;
  textureRepeat?: [u: number, v: number];
}

export const townLayoutObjectIsSystemManaged = ({ systemManaged }: TownLayoutObject): boolean => systemManaged === true;
export const townLayoutObjectIsEditable = ({ systemManaged, editable }: TownLayoutObject): boolean =>
  systemManaged !== true || editable === true;

/** The bounds of a room, which is centred on the origin. */
export const townBoundsOfSize = (width: number, depth: number): TownLayoutBounds => ({
  minX: -width / 2,
  maxX: width / 2,
  minZ: -depth / 2,
  maxZ: depth / 2,
});
export const townLayoutOfficeSize = ({ bounds }: Pick<TownLayout, "bounds">): { width: number; depth: number } => ({
  width: bounds.maxX - bounds.minX,
  depth: bounds.maxZ - bounds.minZ,
});
