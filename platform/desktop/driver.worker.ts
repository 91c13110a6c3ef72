/**
 * Steers other programs from a command line: `call TOOL JSON`, `list-tools`, `permissions status`, and `watch`, which tells
 * each touch of mouse or keyboard. Every call is a process of its own, and ends with it.
 */
import { spawn } from "node:child_process";
import { basename } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import type { Bounds, Point } from "../shell.ts";
import type { MouseButton, OtherWindow, WindowElement, WindowTexts } from "./desktop.ts";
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

/** Reads what windows say. The way to it is closed again, however that ends. */
async function reading<Result>(read: (texts: WindowTexts | undefined) => Promise<Result>): Promise<Result> {
  const texts = await desktop!.texts();
  try {
    return await read(texts);
  } finally {
    texts?.end();
  }
}

async function windowState(given: Given): Promise<Given> {
  const window = await find(given);
  return reading(async (texts) => {
    const most = typeof given["max_elements"] === "number" ? given["max_elements"] : 400;
    const elements = (await texts?.elements(window, most)) ?? [];
    const read = await texts?.read(window, most);
    return {
      app_name: appOf(window),
      window_title: window.title,
      tree_markdown: read?.text ?? "",
      elements: elements.map((element, at) => ({
        index: at + 1,
        role: element.secure ? "secure text field" : element.role,
        name: element.name,
        ...(!element.secure && element.value !== undefined && { value: element.value }),
        focused: element.focused || (element.secure && read?.secure === true),
        element_token: tokenOf(element),
      })),
      ...(given["include_screenshot"] === true && (await screenshot(window))),
    };
  });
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
  const elements = await reading(async (texts) => texts?.elements(window, 2000));
  const found = elements?.find((element) => tokenOf(element) === token);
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

/** What is typed goes to the window in front, so it has to be the one that was meant, and none that is closed to agents. */
async function toTheFront(given: Given): Promise<void> {
  await raise(given);
  const front = await windows.front();
  const closed = Array.isArray(given["closed_pids"]) ? (given["closed_pids"] as unknown[]) : [];
  if (front && closed.includes(front.pid)) throw new Error("this window is closed to agents");
}

/** A part of what was asked is done. */
let hasBegun = false;

const heldWith = (given: Given) => (Array.isArray(given["modifier"]) ? given["modifier"].map(keyNamed) : []);
const mouse = (given: Given) => (given["button"] ?? "left") as MouseButton;
async function click(given: Given): Promise<Given> {
  const element = await elementOf(given);
  const at = element ? middleOf(element) : await pointOf(given);
  await raise(given);
  hasBegun = true;
  if (at) await input.click(at, mouse(given), typeof given["count"] === "number" ? given["count"] : 1, heldWith(given));
  return {};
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
  click,
  async move_cursor(given) {
    const at = await pointOf(given);
    if (at) await input.wheel(at, { x: 0, y: 0 });
    return {};
  },
  async drag(given) {
    await raise(given);
    const [from, to] = [await pointOf(given, "from_x", "from_y"), await pointOf(given, "to_x", "to_y")];
    if (from && to) await input.drag(from, to, heldWith(given));
    return {};
  },
  async type_text(given) {
    if (given["x"] !== undefined || given["element_token"] !== undefined) await click({ ...given, count: 1 });
    await toTheFront(given);
    await input.type(String(given["text"]));
    return {};
  },
  async set_value(given) {
    await click({ ...given, count: 1 });
    await toTheFront(given);
    // Not every field knows a key for all of it.
    await input.press(["Control", "Home"]);
    await input.press(["Control", "Shift", "End"]);
    await input.press(["Delete"]);
    await input.type(String(given["value"]));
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
    if (way && at) await input.wheel(at, { x: way.x * steps, y: way.y * steps });
    return {};
  },
  async hotkey(given) {
    await toTheFront(given);
    await input.press((given["keys"] as unknown[]).map(keyNamed));
    return {};
  },
  async press_key(given) {
    await toTheFront(given);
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
    await toTheFront(given);
    const window = given["scope"] === "desktop" ? await windows.front() : await find(given);
    const names = Array.isArray(given["path"]) ? given["path"].map(String) : [];
    const isDone = window && names.length > 0 && (await reading(async (texts) => texts?.choose?.(window, names)));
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
    const ended = error instanceof OutOfReach && !hasBegun ? "refused" : "failed";
    const status = isStopped ? "stopped" : error instanceof UserActed ? "interrupted" : ended;
    print({ isError: true, status, ...(dialog !== undefined && { dialog }), ...heard() });
  }
}
await said();
desktop.end();
process.exit();
