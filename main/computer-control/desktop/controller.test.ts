import sharp from "sharp";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { PCUIHostController } from "./controller.ts";
import type { Payload } from "./payload.ts";
import { PCUITaskControlPlane } from "./task-control.ts";
import { noUserInput } from "./user-input.ts";

const picture = await sharp({ create: { width: 200, height: 100, channels: 3, background: "#31513f" } })
  .png()
  .toBuffer();

/** An outside driver. With each look it numbers the elements anew, and it wraps its answers in either way. */
function agentWith({
  getsWindow = true,
  failingLook = 0,
  typed = Promise.resolve({}),
  whileAsked = () => {},
  isOwn = false,
  selected = undefined as boolean | undefined,
} = {}) {
  const told: [tool: string, given: Payload][] = [];
  const heard: string[] = [];
  let [looks, lists, isOpen] = [0, 0, false];
  const notes: Payload = { app_name: "Notes", title: "Untitled", pid: 999_999_999, window_id: 7, active: true };
  const above: Payload[] = [];
  /** What lies at a point now. */
  let hits: (given: Payload) => Payload[] = () => [notes];
  const tools: Record<string, (given: Payload) => Payload | Promise<Payload>> = {
    launch_app: () => {
      isOpen = true;
      return { structuredContent: { name: "Notes", launch_state: "process_started" } };
    },
    list_windows: () => ({ data: { windows: isOpen && getsWindow && ++lists > 2 ? [...above, notes] : [] } }),
    get_window_state: ({ include_screenshot: withPicture }) => {
      if (++looks === failingLook) throw new Error("the driver ended");
      return {
        structuredContent: {
          snapshot_id: `look ${looks}`,
          elements: [{ index: 1, role: "list item", name: "Shopping", selected }],
          ...(withPicture === true && {
            screenshot_png_b64: picture.toString("base64"),
            screenshot_width: 200,
            screenshot_height: 100,
          }),
        },
      };
    },
    clipboard_read: () => ({ data: { types: ["text/plain"], text: "milk" } }),
    get_desktop_state: () => ({
      screenshot_b64: "AA==",
      screenshot_width: 200,
      screenshot_height: 100,
      screenshot_origin: { x: -200, y: -50 },
    }),
    bring_to_front: () => ({ status: "refused" }),
    get_hits: (given) => ({ hits: hits(given) }),
    click: ({ hits: wanted }) => (isOwn && !hasHit(hits({}), wanted) ? { isError: true, status: "stale" } : {}),
    type_text: () => typed,
  };
  const asked: string[] = [];
  const stop = new AbortController();
  const control = new PCUITaskControlPlane(temporaryFolder(), () => {});
  const controller = new PCUIHostController({
    calls: {
      run: async (_driver, tool, given) => {
        heard.push(tool);
        if (!["list_windows", "get_window_state", "get_hits"].includes(tool)) told.push([tool, given]);
        return tools[tool]?.(given) ?? {};
      },
    },
    driver: () => ({ file: "driver", before: isOwn ? ["ours"] : [] }),
    control,
    input: () => noUserInput,
    confirmTask: async (app) => asked.push(`use ${app}`) > 0,
    confirmAction: async (_app, { action }, what) => {
      whileAsked();
      return asked.push(`${action} ${what}`) > 0;
    },
    untilStopped: () => stop.signal,
    log: () => {},
  });
  let count = 0;
  const run = (action: string, params: Payload = {}, withinMs = 10_000, session_id = "s") =>
    controller
      .execute("p", { id: `${++count}`, action, session_id, deadline_ms: Date.now() + withinMs, params })
      .catch((error: Error) => error.message);
  const lies = (now: typeof hits) => {
    hits = now;
  };
  return { run, told, heard, asked, stop, notes, lies, cover: (window: Payload) => void above.push(window) };
}

/** As our own driver compares. */
const hasHit = (hits: Payload[], wanted: unknown) => {
  try {
    expect(hits).toMatchObject(wanted as object);
    return true;
  } catch {
    return false;
  }
};

test("an agent opens a program, works in what it sees there, and the driver hears just what was asked", async () => {
  const { run, told, asked } = agentWith();
  expect(await run("ui.launch", { app: "notes" })).toMatchObject({ success: true, app: "Notes", window_ready: true });
  expect(await run("ui.click", { element: 1, modifiers: ["Ctrl"] })).toMatchObject({ ok: true });
  expect(await run("ui.click", { element: 1, count: 2 })).toMatchObject({ ok: true });
  expect(await run("ui.keystroke", { key: "c", modifiers: ["cmd"] })).toMatchObject({ ok: true });
  expect(await run("ui.type-text", { text: "milk", modifiers: ["cmd"] })).toBe("invalid modifiers");
  expect(await run("ui.clipboard-read", { include_text: true })).toMatchObject({ types: ["text/plain"], text: "milk" });
  expect(await run("ui.click", { x: 1, y: 1 })).toBe("Take a fresh screenshot snapshot before a pixel action.");
  await run("ui.snapshot", { app: "Notes", include_screenshot: true });
  const part = { x1: 50, y1: 20, x2: 100, y2: 45 };
  expect(await run("ui.zoom", part)).toMatchObject({ screenshot_width: 200, screenshot_height: 100 });
  expect(await run("ui.click", { x: 100, y: 40, from_zoom: true })).toMatchObject({ ok: true });
  expect(await run("ui.click", { x: 201, y: 40, from_zoom: true })).toBe("invalid x");
  expect(await run("ui.task-complete")).toMatchObject({ success: true });

  const session = "s";
  const window = { pid: 999_999_999, window_id: 7 };
  const once = { button: "left", count: 1, session };
  const element = (look: number) => ({ ...window, element_index: 1, snapshot_id: `look ${look}` });
  expect(told).toEqual([
    ["launch_app", { name: "notes", session }],
    ["click", { ...element(2), ...once, modifier: ["ctrl"], delivery_mode: "foreground" }],
    ["click", { ...element(4), ...once, count: 2 }],
    ["hotkey", { ...window, keys: ["cmd", "c"], session }],
    ["clipboard_read", { include_text: true, session }],
    ["click", { ...window, x: 75, y: 30, ...once }],
    ["end_session", { session }],
  ]);
  expect(asked).toEqual(["use notes", "ui.launch notes", "ui.clipboard-read "]);
});

test.each([
  ["when it has just begun", 1],
  ["after a step", 3],
])("a program that doesn't answer a look %s is looked at once more, and the next step follows", async (_, look) => {
  const { run } = agentWith({ failingLook: look });
  expect(await run("ui.launch", { app: "notes" })).toMatchObject({ success: true, window_ready: true });
  expect(await run("ui.click", { element: 1 })).toMatchObject({ ok: true });
  expect(await run("ui.keystroke", { key: "v", modifiers: ["ctrl"] })).toMatchObject({ ok: true });
});

test.each([
  ["the system says so", true, true],
  ["it isn't", false, false],
  ["the system doesn't say", undefined, false],
])("a box is ticked only if %s", async (_, selected, isConfirmed) => {
  const { run } = agentWith({ selected });
  await run("ui.launch", { app: "notes" });
  const element = { selector: { label_contains: "Shopping" }, selected: true };
  expect(await run("ui.verify", { app: "Notes", expect: [{ element }] })).toMatchObject({ passed: isConfirmed });
});

test("a program without a window isn't said to be open, and text is copied without a look at any window", async () => {
  const { run, told, asked } = agentWith({ getsWindow: false });
  const error = "The application Notes started without a visible window.";
  expect(await run("ui.launch", { app: "Notes" }, 2500)).toEqual({
    success: false,
    code: "pc_ui_window_not_ready",
    error,
  });
  expect(await run("ui.clipboard-write", { text: "milk" })).toMatchObject({ success: true });
  expect(told.at(-1)).toEqual(["clipboard_write", { text: "milk", session: "s" }]);
  // What was copied tells nothing of a window.
  expect(await run("ui.click", { x: 1, y: 1 })).toContain("isn't as it was");
  expect(asked).toEqual(["use Notes", "ui.launch Notes", "ui.clipboard-write milk"]);
});

test("who wants to copy something isn't given the whole desktop for it, and is asked about once", async () => {
  const { run, told, asked } = agentWith();
  expect(await run("ui.clipboard-write", { text: "milk" })).toMatchObject({ success: true });
  expect(await run("ui.clipboard-read", { include_text: true })).toMatchObject({ text: "milk" });
  expect(told.map(([tool]) => tool)).toEqual(["clipboard_write", "clipboard_read"]);
  await run("ui.desktop-snapshot");
  expect(asked).toEqual(["ui.clipboard-write milk", "ui.clipboard-read ", "use undefined"]);
});

test("two steps with the clipboard that come at once are asked about and done one after the other", async () => {
  const { run, told, asked } = agentWith();
  const both = [run("ui.clipboard-write", { text: "milk" }), run("ui.clipboard-read", { include_text: true })];
  expect(await Promise.all(both)).toMatchObject([{ success: true }, { success: true, text: "milk" }]);
  expect(told.map(([tool]) => tool)).toEqual(["clipboard_write", "clipboard_read"]);
  expect(asked).toEqual(["ui.clipboard-write milk", "ui.clipboard-read "]);
});

test("who stops an agent isn't asked about its steps with the clipboard that still wait", async () => {
  const { run, told, asked, stop } = agentWith();
  const steps = [run("ui.clipboard-write", { text: "milk" }), run("ui.clipboard-read", { include_text: true })];
  stop.abort();
  expect(await Promise.all(steps)).toEqual(["the user has taken over", "the user has taken over"]);
  expect([asked, told]).toEqual([[], []]);
});

test("no agent's step comes into the midst of what another one types", async () => {
  const typed = Promise.withResolvers<object>();
  const { run, heard, told, asked } = agentWith({ typed: typed.promise });
  await run("ui.launch", { app: "Notes" });
  await run("ui.snapshot", { app: "Notes" }, 60_000, "other");
  const first = run("ui.type-text", { text: "milk" }, 60_000);
  await expect.poll(() => heard.at(-1)).toBe("type_text");
  const second = run("ui.keystroke", { key: "Enter" }, 60_000, "other");
  await expect.poll(() => asked.at(-1)).toBe("ui.keystroke Enter");
  await new Promise(setImmediate);
  expect(told.at(-1)?.[0]).toBe("type_text");
  typed.resolve({});
  expect(await Promise.all([first, second])).toMatchObject([{ ok: true }, { ok: true }]);
});

test("a key that the user has agreed to isn't pressed in a window that came forward meanwhile", async () => {
  const comes = { now: false };
  const { run, told, notes } = agentWith({ whileAsked: () => comes.now && (notes["window_id"] = 8) });
  await run("ui.launch", { app: "Notes" });
  await run("ui.desktop-snapshot");
  const press = () => run("ui.keystroke", { key: "Enter", scope: "desktop" });
  expect(await press()).toMatchObject({ ok: true });
  comes.now = true;
  await run("ui.desktop-snapshot");
  expect(await press()).toContain("isn't as it was");
  expect(told.filter(([tool]) => tool === "press_key")).toHaveLength(1);
});

test("a step that a program has refused leaves nothing open, and the agent may go on", async () => {
  const { run } = agentWith();
  await run("ui.launch", { app: "Notes" });
  expect(await run("ui.focus")).toMatchObject({ success: false, code: "pc_ui_action_refused" });
  await run("ui.snapshot", { app: "Notes" });
  expect(await run("ui.click", { element: 1 })).toMatchObject({ ok: true });
  expect(await run("ui.task-complete")).toMatchObject({ success: true });
});

test("an agent hears which dialog has to be answered before its words are taken", async () => {
  const { run } = agentWith({ typed: Promise.resolve({ isError: true, status: "refused", dialog: "Save as" }) });
  await run("ui.launch", { app: "Notes" });
  const error = expect.stringContaining('"Save as"');
  expect(await run("ui.type-text", { text: "milk" })).toMatchObject({ success: false, error });
});

test("on a screen left of the main one the agent hits what it has seen, and the user is asked about that", async () => {
  const { run, told, asked, notes, lies } = agentWith({ isOwn: true });
  await run("ui.launch", { app: "Notes" });
  Object.assign(notes, { app_name: "Terminal" });
  lies(({ x }) => (Number(x) < -100 ? [notes] : []));
  await run("ui.desktop-snapshot");
  asked.length = 0;
  expect(await run("ui.click", { scope: "desktop", x: 150, y: 20 })).toMatchObject({ ok: true });
  expect(asked).toEqual([]);
  lies(() => [notes]);
  expect(await run("ui.click", { scope: "desktop", x: 10, y: 20 })).toMatchObject({ ok: true });
  expect(asked).toEqual(["ui.click "]);
  expect(told.at(-1)).toMatchObject(["click", { scope: "desktop", x: -190, y: -30 }]);
  // Another driver takes the points of its own picture.
  const other = agentWith();
  await other.run("ui.desktop-snapshot");
  expect(await other.run("ui.click", { scope: "desktop", x: 10, y: 20 })).toMatchObject({ ok: true });
  expect(other.told.at(-1)).toMatchObject(["click", { scope: "desktop", x: 10, y: 20 }]);
});

test("the user agrees to a button by its name, and no other one is pressed", async () => {
  const { run, asked, notes, lies } = agentWith({ isOwn: true });
  await run("ui.launch", { app: "Notes" });
  await run("ui.snapshot", { app: "Notes", include_screenshot: true });
  const button = (name: string) => lies(() => [{ ...notes, thing: { role: "push button", name } }]);
  const click = () => run("ui.click", { x: 5, y: 5 });
  asked.length = 0;
  button("Next");
  expect(await click()).toMatchObject({ ok: true });
  expect(asked).toEqual([]);
  button("Pay 5");
  expect(await click()).toMatchObject({ ok: true });
  expect(asked).toEqual(["ui.click Pay 5"]);
  // The page changes in the moment after the look.
  const names = ["Pay 5", "Pay 500"];
  lies(() => [{ ...notes, thing: { role: "push button", name: names.shift() } }]);
  expect(await click()).toContain("isn't as it was");
  // One of our own windows lies there, with the agent's own question.
  await run("ui.snapshot", { app: "Notes", include_screenshot: true });
  lies(() => [{ ...notes, pid: process.pid }]);
  expect(await click()).toBe("this window is closed to agents");
});

test("a driver that doesn't know what lies at a point presses nothing in a window that covers the one it means", async () => {
  const { run, told, notes, cover } = agentWith();
  notes["bounds"] = { x: 100, y: 100, width: 200, height: 100 };
  await run("ui.launch", { app: "Notes" });
  await run("ui.snapshot", { app: "Notes", include_screenshot: true });
  const click = () => run("ui.click", { x: 5, y: 5 });
  expect(await click()).toMatchObject({ ok: true });
  cover({ app_name: "Bank", title: "", pid: 999_999_998, window_id: 8, z_index: 9, bounds: notes["bounds"] });
  expect(await click()).toContain("Another window lies there");
  expect(told.map(([tool]) => tool)).toEqual(["launch_app", "click", "bring_to_front"]);
});
