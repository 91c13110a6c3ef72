import { Listeners } from "#shared/listeners.ts";
import { CONFIRM_DIALOG_Z, OVERLAY_LAYER_BANDS, type OverlayLayer } from "./layers.ts";

/** Whether an overlay answers Escape and Tab (the default) or is only seen. */
export type OverlayOptions = { keyboardOwner?: boolean | undefined };

type Count = { keyboardOwners: number; passive: number };

const homes = (): Record<OverlayLayer, number> => ({
  modal: OVERLAY_LAYER_BANDS.modal.start,
  drawer: OVERLAY_LAYER_BANDS.drawer.start,
  nonmodal: OVERLAY_LAYER_BANDS.nonmodal.start,
});

/** The only values that a caller may ask for. Two overlays can share one of them. */
const fixedValues = new Set([CONFIRM_DIALOG_Z + 1]);

let cursors = homes();
const open = new Map<number, Count>();
const changed = new Listeners();

const firstFree = (from: number, to = Infinity): number | undefined => {
  for (let z = from; z <= to; z++) if (!open.has(z)) return z;
  return undefined;
};

/** A new modal or drawer stands above everything that is open, whatever band that is in. */
function aboveAll(layer: "modal" | "drawer"): number {
  const z = firstFree(Math.max(cursors[layer] + 1, ...[...open.keys()].map((taken) => taken + 1)))!;
  if (z <= OVERLAY_LAYER_BANDS[layer].end) cursors[layer] = z;
  return z;
}

function insideNonmodalBand(): number {
  const { start, end } = OVERLAY_LAYER_BANDS.nonmodal;
  const preferred = Math.max(start, cursors.nonmodal) + 1;
  const z = firstFree(preferred, end) ?? firstFree(start + 1, preferred - 1);
  if (z === undefined) throw new RangeError("[overlay-stack] nonmodal layer band is exhausted");
  cursors.nonmodal = z;
  return z;
}

/** Registers one open overlay and returns its stacking value. */
export function registerOverlay(customZ?: number, layer: OverlayLayer = "modal", options: OverlayOptions = {}): number {
  const z =
    layer === "nonmodal"
      ? insideNonmodalBand()
      : customZ !== undefined && fixedValues.has(customZ)
        ? customZ
        : aboveAll(layer);
  const count = open.get(z) ?? { keyboardOwners: 0, passive: 0 };
  count[options.keyboardOwner === false ? "passive" : "keyboardOwners"]++;
  open.set(z, count);
  changed.tell();
  return z;
}

/** Releases one registration. A second release, or one of a kind that the value doesn't hold, changes nothing. */
export function unregisterOverlay(z: number, options: OverlayOptions = {}): void {
  const count = open.get(z);
  if (!count) return;
  const owner = options.keyboardOwner ?? count.keyboardOwners > 0;
  const kind = owner ? "keyboardOwners" : "passive";
  if (!count[kind]) return;
  count[kind]--;
  if (!count.keyboardOwners && !count.passive) open.delete(z);
  if (!open.size) cursors = homes();
  changed.tell();
}

export const onOverlayChange = (listener: () => void): (() => void) => changed.add(listener);

/** Whether something has to be answered before anything else. */
export const isQuestionOpen = (): boolean => open.has(CONFIRM_DIALOG_Z + 1);

/** Only the topmost overlay that owns the keyboard answers Escape and Tab. */
export function isTopOverlay(z: number): boolean {
  let top = -Infinity;
  for (const [value, { keyboardOwners }] of open) if (keyboardOwners && value > top) top = value;
  return z === top;
}

/** Whether any overlay that owns the keyboard is open. */
export function isOverlayOpen(): boolean {
  return [...open.values()].some(({ keyboardOwners }) => keyboardOwners > 0);
}
