import type { TownCamera } from "./camera/town-camera.ts";
import type { Furnishing } from "./furnishing.ts";

export interface HandOptions {
  canvas: HTMLCanvasElement;
  signal: AbortSignal;
  camera(this: void): TownCamera | undefined;
  /** While somebody furnishes, the pointer takes furniture. */
  furnishing(this: void): Furnishing | undefined;
  residentAt(this: void, clientX: number, clientY: number): string | undefined;
  onSelect(this: void, agentId: string): void;
  onCommand(this: void, agentId: string): void;
  /** The pointer lies on somebody, or on nobody any more. */
  onHover(this: void, agentId: string | undefined): void;
  /** The picture has to follow. */
  ask(this: void): void;
}
const DRAG_PIXELS = 4;
/** So long a wheel still turns after each of its steps. */
const WHEEL_MS = 120;
/** Who is under the pointer is looked up so often at most. */
const HOVER_MS = 60;

/** What the pointer does to the picture: it selects, turns and moves, or takes furniture. */
export class Hand {
  readonly #options: HandOptions;
  #drag: { button: number; x: number; y: number; moved: boolean } | undefined;
  #wheeledAt = -Infinity;
  #hoveredAt = -Infinity;
  #hovered: string | undefined;

  constructor(options: HandOptions) {
    this.#options = options;
    const { canvas, signal, furnishing } = options;
    const hear = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
    ) => canvas.addEventListener(name, listener, { signal, passive: false });
    hear("contextmenu", (event) => event.preventDefault());
    hear("pointerdown", (event) => {
      const { button, clientX: x, clientY: y, pointerId } = event;
      canvas.setPointerCapture(pointerId);
      if (!furnishing()?.down(event, event.offsetX, event.offsetY)) this.#drag = { button, x, y, moved: false };
    });
    hear("pointermove", this.#move);
    hear("pointerup", this.#release);
    hear("pointercancel", this.#release);
    hear("pointerleave", () => this.#hover(undefined));
    hear("wheel", (event) => {
      event.preventDefault();
      const pixels = event.deltaMode === 1 ? event.deltaY * 16 : event.deltaY;
      const at = { x: event.offsetX, y: event.offsetY };
      options.camera()?.zoom(pixels * (event.ctrlKey ? 0.01 : 0.0016), at);
      this.#wheeledAt = performance.now();
      options.ask();
    });
    hear("dragover", (event) => {
      if (!furnishing()?.carryTo(event.offsetX, event.offsetY)) return;
      event.preventDefault();
      // With Shift the browser would rather move than copy, and then refuse.
      if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
    });
    hear("drop", (event) => {
      event.preventDefault();
      furnishing()?.drop(event.offsetX, event.offsetY, event.shiftKey);
    });
    const letGo = () => {
      this.#drag = undefined;
      furnishing()?.letGo();
    };
    hear("lostpointercapture", letGo);
    window.addEventListener("blur", letGo, { signal });
  }

  get isDragging(): boolean {
    return this.#drag?.moved === true;
  }
  isMoving(time: number): boolean {
    return this.isDragging || time - this.#wheeledAt < WHEEL_MS;
  }

  readonly #move = (event: PointerEvent): void => {
    const { camera, furnishing, residentAt, ask } = this.#options;
    const { clientX, clientY } = event;
    const drag = this.#drag;
    if (!drag) {
      const editing = furnishing();
      if (editing) return editing.move(event, event.offsetX, event.offsetY);
      if (event.timeStamp - this.#hoveredAt < HOVER_MS) return;
      this.#hoveredAt = event.timeStamp;
      return this.#hover(residentAt(clientX, clientY));
    }
    const [dx, dy] = [clientX - drag.x, clientY - drag.y];
    if (!drag.moved && Math.hypot(dx, dy) < DRAG_PIXELS) return;
    Object.assign(drag, { moved: true, x: clientX, y: clientY });
    if (drag.button === 1) camera()?.orbit(dx, dy);
    else if (drag.button === 2) camera()?.pan(dx, dy);
    ask();
  };

  readonly #release = (event: PointerEvent): void => {
    const { furnishing, residentAt, onSelect, onCommand } = this.#options;
    const drag = this.#drag;
    this.#drag = undefined;
    const editing = furnishing();
    if (editing) return editing.up(event, event.offsetX, event.offsetY);
    if (!drag || drag.moved || event.type !== "pointerup" || drag.button === 1) return;
    const agentId = residentAt(event.clientX, event.clientY);
    if (agentId === undefined) return;
    if (drag.button === 0) onSelect(agentId);
    else onCommand(agentId);
  };

  #hover(agentId: string | undefined): void {
    if (agentId === this.#hovered) return;
    this.#hovered = agentId;
    this.#options.canvas.style.cursor = agentId === undefined ? "" : "pointer";
    this.#options.onHover(agentId);
  }
}
