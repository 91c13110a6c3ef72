import { expect, test, vi } from "vitest";
import { byteStream } from "#bridge/byte-stream.ts";
import { pageObject } from "#bridge/page-object.ts";
import { recordShell } from "#platform/recording/record-shell.ts";
import {
  blockingRequest,
  chatWindows,
  group,
  local,
  mainWindow,
  oneWay,
  request,
  reshaped,
  subscription,
  type PageFacts,
  type WindowRole,
} from "#shared/bridge/kinds.ts";
import { bytes, count, flag, oneOf, optional, record, text } from "#shared/readers.ts";
import { serveBridge } from "./serve.ts";

const megabytes = bytes(50_000_000);
const notes = group("notes", {
  save: request({ accepts: [text(5), optional(count)], answers: flag, refused: false, from: mainWindow }),
  store: request({ accepts: [text(), record({ bytes: megabytes })], answers: megabytes, from: chatWindows }),
  echo: request({ accepts: text(1_000_000), answers: text(1_000_000), inOrder: false, from: mainWindow }),
  seal: reshaped(request({ answers: record({ ok: flag }), from: mainWindow }), (ask) => async () => {
    if (!(await ask()).ok) throw new Error("code=busy");
  }),
  key: blockingRequest({ accepts: text(), answers: text(), refused: null, from: chatWindows }),
  report: oneWay({ accepts: oneOf("pause", "resume"), from: mainWindow }),
  onAction: subscription({ gives: oneOf("settings", "logout"), to: mainWindow }),
  onOpen: subscription({ gives: text(), to: mainWindow, waits: true }),
  pathOf: local({ make: (page) => page.pathForFile, to: chatWindows }),
});

function house() {
  const recorded = recordShell();
  const { shell } = recorded;
  const calls: unknown[] = [];
  const logged: string[] = [];
  const serve = serveBridge(shell, (_, message) => logged.push(message));
  const events = serve(notes, {
    save: (title, version, { window }) => calls.push(["save", title, version, window.role]) > 0,
    store: (name, note) => {
      calls.push([name, note.bytes.length]);
      return note.bytes.toReversed();
    },
    echo: (said) => {
      calls.push(said.length);
      return said;
    },
    seal: () => ({ ok: false }),
    key: (name) => (name === "odd" ? (5 as never) : `key of ${name}`),
    report: (state) => void calls.push(state),
  });

  async function open(role: WindowRole) {
    const window = shell.open({ role, address: "/index.html", start: { role } });
    await new Promise<void>((resolve) => window.on("ready", resolve));
    const page = recorded.pageOf(window);
    const stream = byteStream(page.port);
    const facts: PageFacts = {
      role,
      platform: "linux",
      nativeWindowControls: false,
      onboardingShadow: false,
      clouds: {},
      mediaKey: "",
    };
    return { page, window, desktop: pageObject([notes], facts, page.port, stream) };
  }
  return { calls, logged, events, open };
}

test("a table gives the page its members and the host its handlers", async () => {
  const { open, calls, events } = house();
  const { desktop, page } = await open("main");
  const heard: string[] = [];
  const off = desktop.notes?.onAction?.((action) => heard.push(action));
  page.paths.set({ name: "a.txt", size: 1 }, "/tmp/a.txt");

  expect(await desktop.notes?.save?.("plan")).toBe(true);
  expect(await desktop.notes?.save?.("too long")).toBe(false);
  expect(desktop.notes?.key?.("mail")).toBe("key of mail");
  expect(desktop.notes?.key?.("odd")).toBeNull();
  await expect(desktop.notes?.seal?.()).rejects.toThrow("code=busy");
  desktop.notes?.report?.("resume");
  desktop.notes?.report?.("quit" as "pause");
  expect(desktop.notes?.pathOf?.([...page.paths.keys()][0] as File)).toBe("/tmp/a.txt");
  events.onAction("settings");
  events.onAction("quit" as "logout");
  // What is told to one window isn't heard in another of its kind.
  events.onAction("logout", (await open("main")).window);
  off?.();
  events.onAction("logout");

  expect(heard).toEqual(["settings"]);
  expect(calls).toEqual([["save", "plan", undefined, "main"], "resume"]);
});

test("what a page is to show waits until it listens", async () => {
  const { open, events } = house();
  const { desktop } = await open("main");
  const heard: string[] = [];
  const hear = (name: string) => (value: string) => heard.push(`${name}: ${value}`);
  for (const chat of ["lake", "sea"]) events.onOpen(chat);
  events.onAction("settings");
  desktop.notes?.onAction?.(hear("action"));
  desktop.notes?.onOpen?.(hear("first"))();
  desktop.notes?.onOpen?.(hear("second"));
  events.onOpen("hill");
  expect(heard).toEqual(["first: sea", "second: hill"]);
});

test("a window has only its own members, and asking past the bridge is refused without a word of the content", async () => {
  const { open, calls, logged } = house();
  const { desktop, page } = await open("detached-chat");
  expect(Object.keys(desktop.notes ?? {})).toEqual(["store", "key", "pathOf"]);

  expect(await page.port.request("notes.save", ["my secret plan"])).toBe(false);
  await expect(page.port.request("notes.store", ["my secret", {}])).rejects.toThrow("notes.store");
  await expect(page.port.request("notes.store", { length: 1 })).rejects.toThrow("notes.store");
  page.port.tell("notes.report", ["pause"]);

  expect(calls).toEqual([]);
  expect(logged).toHaveLength(4);
  expect(logged.join()).not.toContain("secret");
});

test("long byte arrays keep their order and come back whole", async () => {
  const { open, calls } = house();
  const { desktop } = await open("main");
  const long = Uint8Array.from({ length: 300_000 }, (_, at) => at % 251);
  const answers = await Promise.all([
    desktop.notes?.store?.("first", { bytes: long }),
    desktop.notes?.store?.("second", { bytes: new Uint8Array([1, 2]) }),
  ]);
  expect(calls).toEqual([
    ["first", 300_000],
    ["second", 2],
  ]);
  expect(answers).toEqual([long.toReversed(), new Uint8Array([2, 1])]);
});

test("long texts come back to the letter, and short ones needn't wait for them", async () => {
  const { open, calls } = house();
  const { desktop, page } = await open("main");
  const fetched = vi.spyOn(page.port, "fetch");
  const texts = [`\ufeff${"Grüße 👋 ".repeat(20_000)}`, `half a character \ud83d${"x".repeat(200_000)}`, "short"];
  expect(await Promise.all(texts.map(async (said) => desktop.notes?.echo?.(said)))).toEqual(texts);
  expect(calls.at(-1)).toBe(texts[0]?.length);
  const answers = await Promise.all(fetched.mock.results.map(({ value }) => value));
  const read = answers.filter(({ status }) => status === 200);
  expect(new Set(read.map(({ headers }) => headers.get("cache-control")))).toEqual(new Set(["no-store"]));
});

test("a missing handler doesn't compile", () => {
  const { shell } = recordShell();
  const one = group("one", { ask: request({ answers: flag, from: mainWindow }) });
  // @ts-expect-error: nothing answers "ask"
  expect(() => serveBridge(shell, () => {})(one, {})).not.toThrow();
});
