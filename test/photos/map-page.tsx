import { PhotoMapCanvas } from "#src/components/workspace/photos/photo-map/photo-map-canvas.ts";
import type { TileSourceConfig } from "#src/utils/photos/map/tile-sources.ts";

/** A corner of the world, seen on one of the maps. */
export type MapSpecimen = { source: TileSourceConfig; lat: number; lng: number; zoom: number };

const { source, lat, lng, zoom } = JSON.parse(decodeURIComponent(location.hash.slice(1))) as MapSpecimen;
const element = document.createElement("div");
element.className = "photo-map";
element.style.cssText = "position:fixed;inset:0";
document.body.append(element);

const map = new PhotoMapCanvas(element, {
  source,
  view: { lat, lng, zoom },
  formatCount: String,
  labelOf: (count) => `${count} pictures`,
  onOpenCluster: () => {},
  onView: () => {},
  onTilesFail: () => document.body.append("no tiles"),
});
map.show([{ geohash: "corner", total: 1, lat, lng }]);
// Only the colours of the map itself count.
element.querySelector<HTMLElement>(".leaflet-tile-pane")!.style.filter = "none";
