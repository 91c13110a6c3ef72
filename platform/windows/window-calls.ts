import koffi from "koffi";
import type { OtherWindow } from "../desktop/desktop.ts";
import type { Bounds, Point } from "../shell.ts";
import { kernel32, lettersOf, user32 } from "./libraries.ts";

koffi.struct("MorvaneEdges", { left: "int32_t", top: "int32_t", right: "int32_t", bottom: "int32_t" });
koffi.struct("MorvaneThread", {
  size: "uint32_t",
  flags: "uint32_t",
  active: "intptr_t",
  focus: "intptr_t",
  capture: "intptr_t",
  menuOwner: "intptr_t",
  moveSize: "intptr_t",
  caret: "intptr_t",
  caretPlace: "MorvaneEdges",
});
koffi.proto("bool __stdcall MorvaneEach(intptr_t window, intptr_t given)");

koffi.struct("MorvanePointer", { x: "int32_t", y: "int32_t" });
const windowFrom = user32.func("intptr_t __stdcall WindowFromPoint(MorvanePointer at)");
const relative = user32.func("intptr_t __stdcall GetWindow(intptr_t window, uint32_t which)") as (
  window: number,
  which: number,
) => number;
const readPointer = user32.func("bool __stdcall GetCursorPos(_Out_ MorvanePointer* at)");
const front = user32.func("intptr_t __stdcall GetForegroundWindow()") as () => number;
const readTitle = user32.func("int __stdcall GetWindowTextW(intptr_t window, _Out_ uint16_t* text, int most)");
const readClass = user32.func("int __stdcall GetClassNameW(intptr_t window, _Out_ uint16_t* text, int most)");
const readProcess = user32.func(
  "uint32_t __stdcall GetWindowThreadProcessId(intptr_t window, _Out_ uint32_t* process)",
);
const readThread = user32.func("bool __stdcall GetGUIThreadInfo(uint32_t thread, _Inout_ MorvaneThread* info)");
const readEdges = user32.func("bool __stdcall GetWindowRect(intptr_t window, _Out_ MorvaneEdges* edges)");
const each = user32.func("bool __stdcall EnumWindows(MorvaneEach* found, intptr_t given)");
const isVisible = user32.func("bool __stdcall IsWindowVisible(intptr_t window)") as (window: number) => boolean;
const isMinimized = user32.func("bool __stdcall IsIconic(intptr_t window)") as (window: number) => boolean;
const isEnabled = user32.func("bool __stdcall IsWindowEnabled(intptr_t window)") as (window: number) => boolean;
const lastPopup = user32.func("intptr_t __stdcall GetLastActivePopup(intptr_t window)") as (window: number) => number;
const show = user32.func("bool __stdcall ShowWindow(intptr_t window, int how)");
const longOf = user32.func("int32_t __stdcall GetWindowLongW(intptr_t window, int what)") as (
  window: number,
  what: number,
) => number;
const ancestor = user32.func("intptr_t __stdcall GetAncestor(intptr_t window, uint32_t which)") as (
  window: number,
  which: number,
) => number;
const within = user32.func(
  "intptr_t __stdcall FindWindowExW(intptr_t parent, intptr_t after, str16 kind, str16 title)",
);
const setPlace = user32.func(
  "bool __stdcall SetWindowPos(intptr_t window, intptr_t after, int x, int y, int width, int height, uint32_t how)",
);
const comeForward = user32.func("bool __stdcall SetForegroundWindow(intptr_t window)");
const open = kernel32.func("intptr_t __stdcall OpenProcess(uint32_t rights, bool isPassedOn, uint32_t process)");
const close = kernel32.func("bool __stdcall CloseHandle(intptr_t handle)");
const readProgram = kernel32.func(
  "bool __stdcall QueryFullProcessImageNameW(intptr_t process, uint32_t how, _Out_ uint16_t* path, _Inout_ uint32_t* length)",
);

const MOST = 1024;
const LIMITED_LOOK = 0x1000;
const RESTORE = 9;
const [KEEPS_ORDER, KEEPS_KEYS] = [4, 0x10];
const OUTERMOST = 2;
const OWNER = 4;
const IN_MENU = 0x4 | 0x8 | 0x10;
const LOOKS = -20;
const [IS_TOOL, HAS_PLACE_IN_BAR] = [0x80, 0x40000];
const SHOWN_ELSEWHERE = 14;

export function pointerPlace(): Point {
  const at = { x: 0, y: 0 };
  readPointer(at);
  return at;
}

export const frontWindow = (): number | undefined => front() || undefined;
export const topWindowOf = (window: number): number => ancestor(window, OUTERMOST) || window;

function textFrom(read: (...given: unknown[]) => unknown, window: number): string {
  const text = new Uint16Array(MOST);
  return lettersOf(text, read(window, text, MOST) as number);
}
export const titleOf = (window: number): string => textFrom(readTitle, window);
export const classOf = (window: number): string => textFrom(readClass, window);

export function threadOf(window: number): { thread: number; pid: number } {
  const pid = [0];
  const thread = readProcess(window, pid) as number;
  return { thread, pid: pid[0]! };
}

/** What a click there reaches: the part of a window, not the window itself. */
export const partAt = ({ x, y }: Point): number => windowFrom({ x, y }) as number;

/** The window for which this one was opened. */
export const ownerOf = (window: number): number | undefined => relative(window, OWNER) || undefined;

function guiOf(window: number) {
  const edges = { left: 0, top: 0, right: 0, bottom: 0 };
  const none = { flags: 0, active: 0, focus: 0, capture: 0, menuOwner: 0, moveSize: 0, caret: 0, caretPlace: edges };
  const info = { size: koffi.sizeof("MorvaneThread"), ...none };
  return readThread(threadOf(window).thread, info) ? info : undefined;
}

/** The part of a window that has its keys; 0 when it is none. */
export const focusedWindow = (window: number): number => guiOf(window)?.focus ?? 0;

/** An open menu takes the keys without having the focus. */
export const hasOpenMenu = (window: number): boolean => ((guiOf(window)?.flags ?? 0) & IN_MENU) !== 0;

/** Programs from the store have their window in a frame of the system. */
function pidOf(window: number): number {
  const inner = classOf(window) === "ApplicationFrameWindow" && within(window, 0, "Windows.UI.Core.CoreWindow", null);
  return threadOf((inner as number) || window).pid;
}

function programOf(pid: number): string {
  const handle = open(LIMITED_LOOK, false, pid) as number;
  if (!handle) return "";
  const [path, length] = [new Uint16Array(MOST), [MOST]];
  const isTold = readProgram(handle, 0, path, length) as boolean;
  close(handle);
  return isTold ? lettersOf(path, length[0]!) : "";
}

export function boundsOf(window: number): Bounds {
  const edges = { left: 0, top: 0, right: 0, bottom: 0 };
  readEdges(window, edges);
  return { x: edges.left, y: edges.top, width: edges.right - edges.left, height: edges.bottom - edges.top };
}

/** Undefined once it is closed. */
export function describe(window: number): OtherWindow | undefined {
  const pid = pidOf(window);
  if (!pid) return undefined;
  return { id: window, pid, title: titleOf(window), program: programOf(pid), bounds: boundsOf(window) };
}

let dwm: ((window: number, what: number, to: number[], size: number) => number) | undefined;
/** On another desktop, or kept ready by the system. */
function isShownElsewhere(window: number): boolean {
  dwm ??= koffi
    .load("dwmapi.dll")
    .func("int __stdcall DwmGetWindowAttribute(intptr_t window, uint32_t what, _Out_ uint32_t* to, uint32_t size)");
  const told = [0];
  return dwm(window, SHOWN_ELSEWHERE, told, 4) === 0 && told[0] !== 0;
}

/** Those that a user would call one, dialogs too, from the front to the back. */
export function allWindows(): number[] {
  const found: number[] = [];
  each((window: number) => {
    found.push(window);
    return true;
  }, 0);
  return found.filter((window) => {
    const looks = longOf(window, LOOKS);
    const isOfUser = looks & HAS_PLACE_IN_BAR || !(looks & IS_TOOL);
    return isOfUser && isVisible(window) && titleOf(window) !== "" && !isShownElsewhere(window);
  });
}

/** Its place among the others stays, and it gets no keys by that. */
export function placeWindow(window: number, { x, y, width, height }: Bounds): boolean {
  if (isMinimized(window)) show(window, RESTORE);
  const [left, top, wide, high] = [x, y, width, height].map(Math.round);
  return setPlace(window, 0, left, top, wide, high, KEEPS_ORDER | KEEPS_KEYS) as boolean;
}

/** The dialog that a window waits for, and takes no keys meanwhile; the window itself where none is to be seen. */
export const waitsFor = (window: number): number | undefined =>
  isEnabled(window) ? undefined : lastPopup(window) || window;

/** `touch` makes this process one that the user has just used; others mayn't bring windows forward. */
export function bringForward(window: number, touch: () => void): void {
  if (isMinimized(window)) show(window, RESTORE);
  touch();
  comeForward(window);
}
