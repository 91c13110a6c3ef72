/**
 * Steers other programs from a command line: `call TOOL JSON`, `list-tools`, `permissions status`, and `watch`, which tells
 * each touch of mouse or keyboard. Every call is a process of its own, and ends with it.
 */
import { spawn } from "node:child_process";
import { basename } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import type { Bounds, Point } from "../shell.ts";
import type { MouseButton, OtherWindow, WindowElement, WindowTexts, WindowThing } from "./desktop.ts";
import { driverDesktop, UserActed } from "./driver-desktop.ts";

type Given = Record<string, unknown>;
type Tool = (given: Given) => Promise<Given>;

const print = (value: unknown) => process.stdout.write(`${JSON.stringify(value)}\n`);
/** On some systems what was said last is lost with a process that ends at once. */
const said = () => new Promise((resolve) => process.stdout.write("", resolve));
const [command = "", tool = "", json = "{}"] = process.argv.slice(2);

const desktop = await driverDesktop().catch(() => undefined);
if (!desktop) {
  if (command === "permissions") print({ accessibility: "denied", screen_recording: "denied" });
  process.exit(command === "permissions" ? 0 : 1);
}
desktop.onLost(() => process.exit(1));

const { windows, pictures, input, hand } = desktop;
const appOf = ({ program }: OtherWindow) => basename(program).replace(/\.exe$/i, "");

const find = async ({ pid, window_id: id }: Given): Promise<OtherWindow> => {
  const found = (await windows.all()).find((window) => window.id === id && (pid === undefined || window.pid === pid));
  if (!found) throw new Error("the window is gone");
  return found;
};

async function screenshot(window?: OtherWindow): Promise<Given> {
  const taken = await pictures.take(window);
  if (!taken) return {};
  const { width, height, rgb, origin } = taken;
  // Most calls draw nothing, and would wait for it.
  const { default: sharp } = await import("sharp");
  const jpeg = await sharp(rgb, { raw: { width, height, channels: 3 } })
    .jpeg({ quality: 80 })
    .toBuffer();
  const size = { screenshot_width: width, screenshot_height: height, screenshot_mime_type: "image/jpeg" };
  return { screenshot_jpeg_b64: jpeg.toString("base64"), ...size, ...(origin && { screenshot_origin: origin }) };
}

const tokenOf = ({ place }: WindowElement) => JSON.stringify(place);

let reached: Promise<WindowTexts | undefined> | undefined;
/** What windows say. The way to it ends with this process. */
const texts = () => (reached ??= desktop.texts());

async function windowState(given: Given): Promise<Given> {
  const window = await find(given);
  const most = typeof given["max_elements"] === "number" ? given["max_elements"] : 400;
  const told = await texts();
  const { elements, complete } = (await told?.elements(window, most)) ?? { elements: [], complete: false };
  const read = await told?.read(window, most);
  return {
    app_name: appOf(window),
    window_title: window.title,
    tree_markdown: read?.text ?? "",
    elements: elements.map((element, at) => ({
      index: at + 1,
      role: element.secure ? "secure text field" : element.role,
      name: element.name,
      ...(!element.secure && element.value !== undefined && { value: element.value }),
      // What can't be used now isn't among them.
      enabled: true,
      ...(element.selected !== undefined && { selected: element.selected }),
      focused: element.focused || (element.secure && read?.secure === true),
      element_token: tokenOf(element),
    })),
    is_cut: !complete,
    ...(given["include_screenshot"] === true && (await screenshot(window))),
  };
}

const KEYS: Record<string, string> = {
  cmd: "Control",
  command: "Control",
  ctrl: "Control",
  control: "Control",
  shift: "Shift",
  alt: "Alt",
  option: "Alt",
  return: "Enter",
  enter: "Enter",
  esc: "Escape",
  escape: "Escape",
  tab: "Tab",
  space: "Space",
  backspace: "Backspace",
  delete: "Delete",
  up: "ArrowUp",
  down: "ArrowDown",
  left: "ArrowLeft",
  right: "ArrowRight",
  home: "Home",
  end: "End",
  pageup: "PageUp",
  pagedown: "PageDown",
  super: "Meta",
};
const keyNamed = (name: unknown): string => {
  const key = String(name);
  return KEYS[key.toLowerCase()] ?? (/^f\d{1,2}$/i.test(key) ? key.toUpperCase() : key);
};

/** Where on the screen this is: in the pixels of a window when one is named. */
async function pointOf(given: Given, x = "x", y = "y"): Promise<Point | undefined> {
  if (typeof given[x] !== "number" || typeof given[y] !== "number") return undefined;
  const from = given["scope"] === "desktop" ? { x: 0, y: 0 } : (await find(given)).bounds;
  return { x: Math.round(from.x + given[x]), y: Math.round(from.y + given[y]) };
}

/** The element again by its token, as it is now. */
async function elementOf(given: Given): Promise<WindowElement | undefined> {
  const token = given["element_token"];
  if (typeof token !== "string") return undefined;
  const window = await find(given);
  const told = await (await texts())?.elements(window, 2000);
  const found = told?.elements.find((element) => tokenOf(element) === token);
  if (!found) throw new Error("the element is gone");
  return found;
}
const middleOf = ({ bounds: { x, y, width, height } }: WindowElement): Point => ({
  x: Math.round(x + width / 2),
  y: Math.round(y + height / 2),
});

/** The window stays behind another one, and perhaps waits for that. */
class OutOfReach extends Error {
  readonly dialog: string | undefined;
  constructor(dialog: string | undefined) {
    super("the window stays behind another one");
    this.dialog = dialog;
  }
}

/** Whoever points or types would otherwise hit what covers the window, and call it done. */
async function raise(given: Given): Promise<void> {
  if (given["scope"] === "desktop") return;
  const window = await find(given);
  if (!(await windows.bringForward(window))) throw new OutOfReach((await windows.dialogOf?.(window))?.title);
}

/** Something else lies there, or has the keys, than what was looked at. */
class Strayed extends Error {}
/** A window that always stays on top, or one beside the window that is meant. */
class Covered extends Error {}

type Hit = { app_name: string; title: string; pid: number; window_id: number; thing?: WindowThing };

/** The points at which a step presses; none for keys. */
async function placesOf(given: Given): Promise<Point[]> {
  const element = await elementOf(given);
  if (element) return [middleOf(element)];
  const points = [await pointOf(given), await pointOf(given, "from_x", "from_y"), await pointOf(given, "to_x", "to_y")];
  return points.filter((point) => point !== undefined);
}

/** Menus and dialogs belong to their window; whatever else lies there doesn't. */
async function belongsTo(window: OtherWindow, meant: OtherWindow): Promise<boolean> {
  if (window.id === meant.id || window.owner === meant.id) return true;
  return window.pid === meant.pid && !(await windows.all()).some(({ id }) => id === window.id);
}

/** A program may need a moment to say where the keys are: after a click, or when its title has just changed. */
const [MOMENT, WHILE, PAUSE_MS] = [5, 20, 50];
async function focusedThing(looks: number, isIt: (thing: WindowThing | undefined) => boolean) {
  for (let look = 1; ; look++) {
    const front = await windows.front();
    const thing = front && (await (await texts())?.thing?.(front).catch(() => undefined));
    if (isIt(thing) || look === looks) return thing;
    await pause(PAUSE_MS);
  }
}

/** What lies at these points now; without any, the window in front and what has its keys. */
async function hitsAt(given: Given, places: readonly Point[]): Promise<Hit[]> {
  const told = await texts();
  const meant = given["scope"] === "desktop" ? undefined : await find(given);
  const hitAt = async (at?: Point): Promise<Hit[]> => {
    const window = at ? await windows.at?.(at) : await windows.front();
    if (meant && !(window && (await belongsTo(window, meant)))) throw new Covered();
    if (!window) return [];
    const focused = () => focusedThing(MOMENT, (thing) => thing !== undefined);
    const thing = told && (await (at ? told.thing?.(window, at).catch(() => undefined) : focused()));
    const { title, pid, id } = window;
    return [{ app_name: appOf(window), title, pid, window_id: id, ...(thing && { thing }) }];
  };
  return (await Promise.all(places.length > 0 ? places.map(hitAt) : [hitAt()])).flat();
}

const isAsWanted = (wanted: unknown, now: unknown): boolean =>
  typeof wanted === "object" && wanted !== null
    ? typeof now === "object" &&
      Object.entries(wanted).every(([name, value]) => isAsWanted(value, (now as Given | undefined)?.[name]))
    : wanted === now;

/** Compares with what was judged, right before a press. */
async function check(given: Given, places: readonly Point[]): Promise<void> {
  const { hits } = given;
  if (Array.isArray(hits)) {
    const now = await hitsAt(given, places);
    if (now.length !== hits.length || !isAsWanted(hits, now)) throw new Strayed();
  }
  hasBegun = true;
}

/** A part of what was asked is done. */
let hasBegun = false;

const heldWith = (given: Given) => (Array.isArray(given["modifier"]) ? given["modifier"].map(keyNamed) : []);
const mouse = (given: Given) => (given["button"] ?? "left") as MouseButton;
async function click(given: Given): Promise<Given> {
  await raise(given);
  const [at] = await placesOf(given);
  const count = typeof given["count"] === "number" ? given["count"] : 1;
  if (at) await input.click(at, mouse(given), count, heldWith(given), () => check(given, [at]));
  return {};
}

/**
 * For what is typed. Fields for codes lead on by themselves, so that letters only need the same window in front; a blank
 * presses whatever has the keys, unless that is a field.
 */
async function typingInto(given: Given): Promise<(letter: string) => Promise<void>> {
  await raise(given);
  const isClicked = given["x"] !== undefined || given["element_token"] !== undefined;
  if (!isClicked) await check(given, []);
  let front = await windows.front();
  // Not every window that is clicked takes the keys, and then they would go on into the one that had them.
  const [clicked] = isClicked && Array.isArray(given["hits"]) ? (given["hits"] as Hit[]) : [];
  const hasKeys = () => !clicked || front?.pid === clicked.pid;
  for (let looks = WHILE; !hasKeys(); looks--) {
    if (looks === 0) throw new Strayed();
    await pause(PAUSE_MS);
    front = await windows.front();
  }
  const first = await focusedThing(isClicked ? WHILE : 1, (thing) => thing?.editable !== false);
  const isStillIt = (now: WindowThing | undefined): boolean =>
    now?.editable === true || (first?.editable === false && now?.role === first.role && now.name === first.name);
  return async (letter) => {
    if ((await windows.front())?.id !== front?.id) throw new Strayed();
    if (first && /\s/.test(letter) && !isStillIt(await focusedThing(WHILE, isStillIt))) throw new Strayed();
  };
}

const tools: Record<string, Tool> = {
  async list_apps() {
    const all = await windows.all();
    const front = await windows.front();
    const names = new Map(all.toReversed().map((window) => [appOf(window), window.id === front?.id]));
    return { apps: [...names].map(([name, active]) => ({ name, running: true, active })) };
  },
  async list_windows() {
    const [all, front] = await Promise.all([windows.all(), windows.front()]);
    return {
      windows: all.map((window, at) => ({
        app_name: appOf(window),
        title: window.title,
        pid: window.pid,
        window_id: window.id,
        z_index: all.length - at,
        bounds: window.bounds,
        is_on_screen: true,
        active: window.id === front?.id,
      })),
    };
  },
  get_desktop_state: () => screenshot(),
  get_window_state: windowState,
  async bring_to_front(given) {
    await raise(given);
    return { status: "done" };
  },
  /** What a step would hit now. The window that is meant comes forward, and the mouse goes there, as for the step itself. */
  async get_hits(given) {
    await raise(given);
    const places = await placesOf(given);
    if (places[0]) await input.wheel(places[0], { x: 0, y: 0 });
    return { hits: await hitsAt(given, places) };
  },
  click,
  async move_cursor(given) {
    const at = await pointOf(given);
    if (at) await input.wheel(at, { x: 0, y: 0 });
    return {};
  },
  async drag(given) {
    await raise(given);
    const [from, to] = await placesOf(given);
    if (from && to) await input.drag(from, to, heldWith(given), () => check(given, [from, to]));
    return {};
  },
  async type_text(given) {
    if (given["x"] !== undefined || given["element_token"] !== undefined) await click({ ...given, count: 1 });
    await input.type(String(given["text"]), await typingInto(given));
    return {};
  },
  async set_value(given) {
    await click({ ...given, count: 1 });
    const before = await typingInto(given);
    // Not every field knows a key for all of it.
    for (const keys of [["Control", "Home"], ["Control", "Shift", "End"], ["Delete"]]) {
      // Outside of a field they could delete anything.
      await before(" ");
      await input.press(keys);
    }
    await input.type(String(given["value"]), before);
    return {};
  },
  async scroll(given) {
    const steps = typeof given["amount"] === "number" ? given["amount"] : 3;
    const ways: Record<string, Point> = {
      up: { x: 0, y: -1 },
      down: { x: 0, y: 1 },
      left: { x: -1, y: 0 },
      right: { x: 1, y: 0 },
    };
    const way = ways[String(given["direction"])];
    await raise(given);
    const at = (await pointOf(given)) ?? (given["scope"] === "desktop" ? undefined : await centreOf(given));
    if (!way || !at) return {};
    await check(given, [at]);
    await input.wheel(at, { x: way.x * steps, y: way.y * steps });
    return {};
  },
  async hotkey(given) {
    await raise(given);
    await check(given, []);
    await input.press((given["keys"] as unknown[]).map(keyNamed));
    return {};
  },
  async press_key(given) {
    await raise(given);
    await check(given, []);
    await input.press([keyNamed(given["key"])]);
    return {};
  },
  async clipboard_read(given) {
    const text = await (await desktop.clipboard()).text();
    return { types: text === undefined ? [] : ["text/plain"], ...(given["include_text"] === true && { text }) };
  },
  async clipboard_write(given) {
    const text = String(given["text"]);
    // Under X what was copied goes with the program that has it.
    const isDone =
      process.platform === "linux" ? await keepCopied(text) : await (await desktop.clipboard()).write(text);
    return { status: isDone ? "done" : "refused" };
  },
  async invoke_menu(given) {
    await raise(given);
    await check(given, []);
    const window = given["scope"] === "desktop" ? await windows.front() : await find(given);
    const names = Array.isArray(given["path"]) ? given["path"].map(String) : [];
    const isDone = window && names.length > 0 && (await (await texts())?.choose?.(window, names));
    return { status: isDone ? "done" : "refused" };
  },
  async set_window_frame(given) {
    const bounds = boundsIn(given["bounds"]);
    const isDone = bounds && (await windows.place?.(await find(given), bounds));
    return { status: isDone ? "done" : "refused" };
  },
  async kill_app(given) {
    process.kill(given["pid"] as number, "SIGTERM");
    return {};
  },
  end_session: async () => ({}),
  check_permissions: async () => ({ accessibility: "granted", screen_recording: "granted" }),
};

function boundsIn(value: unknown): Bounds | undefined {
  const { x, y, width, height } = (value ?? {}) as Given;
  const isSound = [x, y, width, height].every(Number.isFinite) && (width as number) >= 1 && (height as number) >= 1;
  return isSound ? ({ x, y, width, height } as Bounds) : undefined;
}

const KEEP_COPIED = "keep-copied";
/** Another process has the text until somebody copies something else. */
async function keepCopied(text: string): Promise<boolean> {
  const given = [...process.execArgv, process.argv[1] ?? "", KEEP_COPIED];
  const keeper = spawn(process.execPath, given, { detached: true, stdio: ["pipe", "pipe", "ignore"] });
  keeper.stdin.end(text);
  return new Promise((resolve) => {
    keeper.stdout.once("data", () => resolve(true));
    keeper.once("error", () => resolve(false)).once("exit", () => resolve(false));
  });
}

/** Only a simulated home opens programs by this driver: Windows lets agents open none. */
if (process.platform === "linux")
  tools["launch_app"] = async ({ name }) => {
    const program = spawn(String(name), [], { detached: true, stdio: "ignore" });
    const isBegun = await new Promise<boolean>((resolve) => {
      program.once("spawn", () => resolve(true)).once("error", () => resolve(false));
    });
    return isBegun ? { name, pid: program.pid, launch_state: "process_started" } : { isError: true };
  };

async function centreOf(given: Given): Promise<Point> {
  const { x, y, width, height } = (await find(given)).bounds;
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
}

const heard = () => ({ input_times: hand.times(), is_touched: hand.isTouched?.() ?? false });

/** A stop comes between two letters, and what was held or changed for them is put back. */
let isStopped = false;
process.on("SIGTERM", () => {
  isStopped = true;
  hand.check = () => {
    throw new Error("stopped");
  };
});

if (command === "list-tools")
  process.stdout.write(
    Object.keys(tools)
      .map((name) => `${name}: here\n`)
      .join(""),
  );
else if (command === "permissions") print({ accessibility: "granted", screen_recording: "granted" });
else if (command === "--version") process.stdout.write("1.0.0\n");
else if (command === KEEP_COPIED) {
  const copied = await text(process.stdin);
  const clipboard = await desktop.clipboard();
  if (await clipboard.write(copied)) {
    const isOver = new Promise<void>((resolve) => void clipboard.onChanged(resolve));
    process.stdout.on("error", () => {}).write("kept\n");
    await isOver;
  }
} else if (command === "watch") {
  await desktop.watch((time) => print({ time }));
  print({ ready: true });
  // Whoever asks has heard all that was touched before.
  for await (const line of createInterface({ input: process.stdin })) {
    await desktop.settle();
    print({ look: Number(line) });
  }
  process.exit();
} else {
  try {
    const answer = await tools[tool]?.(JSON.parse(json) as Given);
    await desktop.settle();
    print({ ...answer, ...(answer ? {} : { isError: true }), ...heard() });
  } catch (error) {
    const dialog = error instanceof OutOfReach ? error.dialog : undefined;
    const isCovered = error instanceof Covered;
    const isRefused = !hasBegun && (isCovered || error instanceof OutOfReach);
    const ended = isRefused ? "refused" : isCovered || error instanceof Strayed ? "stale" : "failed";
    const status = isStopped ? "stopped" : error instanceof UserActed ? "interrupted" : ended;
    const told = { ...(dialog !== undefined && { dialog }), ...(isCovered && { is_covered: true }) };
    print({ isError: true, status, has_begun: hasBegun, ...told, ...heard() });
  }
}
await said();
desktop.end();
process.exit();
