export type OverlayLayer = "modal" | "drawer" | "nonmodal";

/** Stacking values that the overlay stack gives out, both ends included. */
export const OVERLAY_LAYER_BANDS: Record<OverlayLayer, { start: number; end: number }> = {
  nonmodal: { start: 1000, end: 1999 },
  drawer: { start: 2000, end: 2999 },
  modal: { start: 3000, end: 3999 },
};

/** Fixed layers above everything that the stack gives out. */
export const CONFIRM_DIALOG_Z = 9000;
export const MENU_Z = 9500;
export const TOOLTIP_Z = 9600;
export const TOAST_Z = 9700;
