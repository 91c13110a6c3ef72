import { Refusal } from "../answers.ts";
import type { HostCommand } from "../commands.ts";
import {
  assertWithin,
  type Given,
  invalid,
  keysOf,
  menuPathOf,
  modifiersOf,
  outOfPart,
  type Part,
  pointsAtPixels,
  requiredText,
  validateCoordinatePair,
} from "./parameters.ts";
import type { ElementSet, PCUIWindow } from "./payload.ts";

type Size = { width: number; height: number };
export type WindowTarget = {
  kind: "window";
  partition: string;
  window: PCUIWindow;
  stateFingerprint: string;
  set: ElementSet;
  /** Of the picture that the agent got last. */
  size?: Size;
  /** The part of it that the agent has seen enlarged. */
  zoom?: { part: Part; size: Size };
  expiresAt: number;
};
export type DesktopTarget = {
  kind: "desktop";
  partition: string;
  size: Size;
  /** Where the picture begins on the screens. */
  origin: { x: number; y: number };
  expiresAt: number;
};
/** A program that is only to be opened, or the clipboard: nobody has to look at a window before. */
export type NoWindow = { kind: "none"; app: string | undefined };
export type Target = WindowTarget | DesktopTarget | NoWindow;

export type Does = { tool: string; parameters: Given };

/** These are done with keys held down. Elsewhere such a wish is refused, or something else would be done than was asked. */
const HOLDS_KEYS = ["ui.click", "ui.invoke", "ui.drag", "ui.keystroke"];

/** What the driver takes for an element of its last look. */
export function resolvePCUIElementReference(
  element: unknown,
  { tokens, known, snapshotId }: Pick<ElementSet, "tokens" | "known" | "snapshotId">,
): Given {
  const token = tokens.get(element as number);
  if (token !== undefined) return { element_token: token };
  if (known.has(element as number) && snapshotId !== undefined)
    return { element_index: element, snapshot_id: snapshotId };
  throw new Refusal("pc_ui_unknown_element", "Desktop snapshot does not contain an actionable element handle.");
}

function elementOf({ element }: Given, target: Target): Given {
  if (element === undefined) return {};
  if (target.kind !== "window")
    throw new Refusal("pc_ui_unknown_element", "Desktop snapshot does not contain an actionable element handle.");
  // What is typed there is the user's alone.
  if (target.set.sensitive.has(element as number))
    throw new Refusal("pc_ui_secure_control", "this field is closed to agents");
  return resolvePCUIElementReference(element, target.set);
}

/** Points of the desktop's picture, as places on the screens. */
export const onScreen = (params: Given, { origin, size }: DesktopTarget): Given =>
  outOfPart(params, { ...origin, ...size }, size);

/** Agents point into the picture that they have got; the driver knows the whole window, or all screens. */
function pointsOf(params: Given, target: Target): Given {
  if (!pointsAtPixels(params) || target.kind === "none") return params;
  const isZoomed = params["from_zoom"] === true;
  const zoom = target.kind === "window" ? target.zoom : undefined;
  const size = isZoomed ? zoom?.size : target.size;
  if (!size) {
    const missing = isZoomed
      ? "Take a fresh zoom image before using zoom coordinates."
      : "Take a fresh screenshot snapshot before a pixel action.";
    throw new Refusal("pc_ui_invalid_params", missing);
  }
  assertWithin(params, size.width, size.height);
  if (target.kind === "desktop") return onScreen(params, target);
  return isZoomed && zoom ? outOfPart(params, zoom.part, zoom.size) : params;
}

/** What the driver is told to do, with every value in it checked. */
export function stepOf({ action, params: given }: HostCommand, target: Target): Does {
  const hasPoint = validateCoordinatePair(given);
  const held = modifiersOf(given);
  if (held.length && !HOLDS_KEYS.includes(action)) throw invalid("modifiers");
  const params = pointsOf(given, target);
  const element = elementOf(params, target);
  const hasElement = Object.keys(element).length > 0;
  const mode = params["delivery_mode"];
  const place: Given = {
    ...(target.kind === "desktop" && { scope: "desktop" }),
    ...(target.kind === "window" && { pid: target.window.pid, window_id: target.window.window_id }),
    ...(hasPoint && { x: params["x"], y: params["y"] }),
    ...element,
    ...(mode !== undefined && { delivery_mode: mode }),
  };
  // Keys are held down only for a window that is in front.
  const holding = held.length > 0 && { modifier: held, delivery_mode: mode ?? "foreground" };
  const from = (name: string, usual: unknown) => params[name] ?? usual;
  const step = (tool: string, more: Given = {}): Does => ({ tool, parameters: { ...place, ...more } });
  switch (action) {
    case "ui.click":
    case "ui.invoke":
      if (!hasPoint && !hasElement) throw invalid("x/y");
      return step("click", { button: from("button", "left"), count: from("count", 1), ...holding });
    case "ui.move-cursor":
      validateCoordinatePair(given, "x", "y", true);
      return step("move_cursor");
    case "ui.drag": {
      validateCoordinatePair(given, "from_x", "from_y", true);
      validateCoordinatePair(given, "to_x", "to_y", true);
      const { from_x, from_y, to_x, to_y } = params;
      const more = { button: from("button", "left"), duration_ms: from("duration_ms", 500), steps: from("steps", 20) };
      return step("drag", { from_x, from_y, to_x, to_y, ...more, ...holding });
    }
    case "ui.type-text":
      return step("type_text", { text: requiredText(params, "text", 8192), delay_ms: from("delay_ms", 30) });
    case "ui.set-value":
      if (!hasElement) throw invalid("element");
      return step("set_value", { value: requiredText(params, "value", 8192, true) });
    case "ui.scroll": {
      const direction = requiredText(params, "direction", 16);
      return step("scroll", { direction, amount: from("amount", 3), by: from("by", "line") });
    }
    case "ui.keystroke": {
      const keys = keysOf(params);
      return keys.length > 1 ? step("hotkey", { keys }) : step("press_key", { key: keys[0] });
    }
    case "ui.focus":
      return step("bring_to_front");
    case "ui.kill-app":
      return step("kill_app");
    case "ui.clipboard-write":
      return { tool: "clipboard_write", parameters: { text: requiredText(params, "text", 8192, true) } };
    case "ui.invoke-menu":
      return step("invoke_menu", { path: menuPathOf(params) });
    case "ui.set-window-frame":
      return step("set_window_frame", { bounds: params["bounds"] });
    case "ui.launch":
      return { tool: "launch_app", parameters: { name: requiredText(params, "app", 256) } };
    default:
      throw new Refusal("unsupported_command", "unsupported command");
  }
}
