import { DivIcon } from "leaflet";

/** The tip of the pointer below the bubble marks the place. */
const ICON_ANCHOR: [number, number] = [40, 87];
const PLACEHOLDER_THUMB = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="80"><rect width="80" height="80" fill="#e9ebec"/><g fill="#a5acaf"><circle cx="27" cy="28" r="6"/><path d="M12 58l18-20 10 11 8-8 20 17z"/></g></svg>',
)}`;

const ESCAPES: Record<string, string> = { "&": "&amp;", '"': "&quot;", "'": "&#39;", "<": "&lt;", ">": "&gt;" };
/** Addresses and names come from files, and may hold anything. */
export const escaped = (text: string): string => text.replace(/[&"'<>]/g, (sign) => ESCAPES[sign] ?? sign);

export function clusterHtml(
  thumbUrl: string | undefined,
  total: number,
  formatCount: (count: number) => string = String,
): string {
  const count = formatCount(Math.max(Math.round(total), 0));
  return `<div class="photo-map-cluster"><span class="photo-map-cluster__rivet"></span><span class="photo-map-cluster__frame"><img class="photo-map-cluster__img" draggable="false" alt="" src="${escaped(thumbUrl || PLACEHOLDER_THUMB)}"><span class="photo-map-cluster__shade"></span><span class="photo-map-cluster__count">${escaped(count)}</span></span></div>`;
}

/** A photo in a frame that points at its place. */
export const clusterIcon = (thumbUrl: string | undefined, total: number, formatCount?: (count: number) => string) =>
  new DivIcon({
    className: "photo-map-cluster-icon",
    html: clusterHtml(thumbUrl, total, formatCount),
    iconSize: [80, 80],
    iconAnchor: ICON_ANCHOR,
  });

/** Made once it is shown: of thousands of bubbles, most stand within a larger one. */
export class LaterIcon extends DivIcon {
  readonly #make: () => HTMLElement;

  constructor(make: () => HTMLElement) {
    super();
    this.#make = make;
  }

  override createIcon(): HTMLElement {
    return this.#make();
  }
}
