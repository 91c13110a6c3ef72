import { isRecord } from "#shared/readers.ts";
import type { OtherWindow } from "../desktop/desktop.ts";
import { does, frontPid, programOf, related, turnOn } from "./accessible.ts";
import { applicationServices, coreGraphics, type Ref, release, valueOf } from "./foundation.ts";
import { programPath } from "./program-path.ts";

const copyList = coreGraphics.func("void* CGWindowListCopyWindowInfo(uint32_t which, uint32_t above)");
const [ON_SCREEN, NO_DESKTOP] = [1, 16];

/** Without it windows are told apart by their titles. */
let numberOf: ((window: Ref, to: number[]) => number) | undefined;
try {
  numberOf = applicationServices.func("int _AXUIElementGetWindow(void* window, _Out_ uint32_t* to)");
} catch {
  numberOf = undefined;
}

const number = (value: unknown): number => (typeof value === "number" ? value : 0);
const text = (value: unknown): string => (typeof value === "string" ? value : "");

/** The windows of programs, from the front to the back. Titles are there when the user lets the screen be seen. */
export function allWindows(): OtherWindow[] {
  const list = copyList(ON_SCREEN | NO_DESKTOP, 0) as Ref | null;
  if (!list) return [];
  const all = valueOf(list) as unknown[];
  release(list);
  return all.filter(isRecord).flatMap((told) => {
    // Menus, the dock and the like lie on other layers.
    if (told["kCGWindowLayer"] !== 0 || told["kCGWindowAlpha"] === 0) return [];
    const pid = number(told["kCGWindowOwnerPID"]);
    const place = isRecord(told["kCGWindowBounds"]) ? told["kCGWindowBounds"] : {};
    const application = text(told["kCGWindowOwnerName"]);
    return [
      {
        id: number(told["kCGWindowNumber"]),
        pid,
        title: text(told["kCGWindowName"]),
        program: programPath(pid) || application,
        ...(application && { application }),
        bounds: {
          x: number(place["X"]),
          y: number(place["Y"]),
          width: number(place["Width"]),
          height: number(place["Height"]),
        },
      },
    ];
  });
}

/** Hands the element of a window to `work`, as long as that runs. */
export function withWindow<T>({ id, pid, title }: OtherWindow, work: (window: Ref) => T): T | undefined {
  const program = programOf(pid);
  const list = related(program, "AXWindows");
  try {
    const windows = list ? (valueOf(list) as Ref[]) : [];
    const isMeant = (window: Ref) => {
      const found = [0];
      return numberOf?.(window, found) === 0 ? found[0] === id : titleOf(window) === title;
    };
    const window = windows.find(isMeant);
    return window === undefined ? undefined : work(window);
  } finally {
    if (list) release(list);
    release(program);
  }
}

export function titleOf(window: Ref): string {
  const title = related(window, "AXTitle");
  const text = title ? valueOf(title) : "";
  if (title) release(title);
  return typeof text === "string" ? text : "";
}

export function frontWindow(): OtherWindow | undefined {
  const pid = frontPid();
  const all = allWindows();
  const window = pid === undefined ? all[0] : all.find((one) => one.pid === pid);
  if (!window) return undefined;
  return { ...window, title: window.title || (withWindow(window, titleOf) ?? "") };
}

export const bringForward = (window: OtherWindow): boolean =>
  withWindow(window, (one) => {
    const program = programOf(window.pid);
    const isRaised = does(one, "AXRaise") && turnOn(program, "AXFrontmost");
    release(program);
    return isRaised;
  }) ?? false;
