import { DivIcon, type FeatureGroup, Map as LeafletMap, Marker } from "leaflet";
import { MarkerClusterGroup } from "leaflet.markercluster";
import { randomFrom } from "#shared/random.ts";
import { clusterHtml } from "#src/components/workspace/photos/photo-map/cluster-icon.ts";
import { PhotoMapCanvas } from "#src/components/workspace/photos/photo-map/photo-map-canvas.ts";

const BUBBLES = 2000;
const random = randomFrom(1);
const items = Array.from({ length: BUBBLES }, (_, at) => ({
  geohash: `cell ${at}`,
  total: 1 + random(300),
  lat: random(120) - 50 + random(1000) / 1000,
  lng: random(340) - 170 + random(1000) / 1000,
}));
const place = (): HTMLElement => {
  const element = document.createElement("div");
  element.style.cssText = "width:1200px;height:700px";
  document.body.append(element);
  return element;
};

const nothing = () => {};
const ours = new PhotoMapCanvas(place(), {
  source: { urlTemplate: "data:,{z}{x}{y}", subdomains: [], minZoom: 0, maxZoom: 20, coordSystem: "wgs84" },
  view: { lat: 20, lng: 0, zoom: 3 },
  formatCount: String,
  labelOf: String,
  onOpenCluster: nothing,
  onView: nothing,
  onTilesFail: nothing,
});
const theirs = new LeafletMap(place(), { maxZoom: 20 }).setView([20, 0], 3);
const group = new MarkerClusterGroup();
(group as unknown as FeatureGroup).addTo(theirs);

Object.assign(globalThis, {
  drawOurs: () => ours.show(items),
  drawTheirs: () => {
    group.clearLayers();
    const markers = items.map(({ lat, lng, total }) => {
      const icon = new DivIcon({ className: "", html: clusterHtml(undefined, total), iconSize: [80, 80] });
      return new Marker([lat, lng], { icon });
    });
    group.addLayers(markers);
  },
});
