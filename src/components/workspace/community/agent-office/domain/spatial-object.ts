import type { Triple } from "./geometry.ts";

export type OfficeWallDisplayMode = "full" | "plinth" | "hidden";
export interface OfficeWallOpeningSize {
  width: number;
  height: number;
  bottom?: number;
}
export interface OfficeSpatialFootprint {
  width: number;
  depth: number;
  /** It turns with its object; without this it lies along the room's walls. */
  localSpace?: boolean;
  offsetX?: number;
  offsetZ?: number;
}

/** One thing of the office, as drawing and walking see it. */
export interface OfficeSpatialObject {
  id: string;
  kind: string;
  zone: string;
  position: Triple;
  rotationY: number;
  scale: Triple;
  /** What stands in the way; nothing for what one walks over or what hangs above. */
  footprint: OfficeSpatialFootprint | null;
  model?: string;
  relocatable?: boolean;
  expansionReserve?: boolean;
  exterior?: boolean;
  wallMounted?: boolean;
  wallOpening?: OfficeWallOpeningSize;
  wallDisplayMode?: OfficeWallDisplayMode;
  wallFinish?: string;
  wallLength?: number;
  wallBaseLength?: number;
  wallHeight?: number;
  workstationSlot?: { id: string; index: number };
}
