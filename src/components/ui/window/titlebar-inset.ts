type WindowControlsOverlay = { visible: boolean; getTitlebarAreaRect: () => DOMRect };

/** Height of the system's title bar area over the page; 0 where the window has none. */
export function titlebarInset(): number {
  const overlay = (navigator as { windowControlsOverlay?: WindowControlsOverlay }).windowControlsOverlay;
  return overlay?.visible ? overlay.getTitlebarAreaRect().height : 0;
}
