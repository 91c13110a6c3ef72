import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "#platform/shell.ts";
import { startDesk, type Desk } from "./desk.ts";

let desk: Desk;
beforeAll(async () => {
  desk = await startDesk();
});
afterAll(() => desk[Symbol.asyncDispose]());

const closed = (window: ShellWindow) => new Promise<void>((resolve) => window.on("closed", resolve));

test("host and page can refuse a close, whoever asks for it", async () => {
  const { shell, inPage } = desk;
  const window = await desk.open();
  const asked: string[] = [];
  window.on("close", () => asked.push("host"));
  window.on("stay", () => asked.push("page"));

  // The way of the window's own close button: the browser asks the page.
  const pressClose = () => inPage(window, () => void setTimeout(() => globalThis.close()));
  await inPage(window, () => {
    Object.assign(globalThis, { onbeforeunload: () => "unsaved" });
  });
  expect(await window.close()).toBe(false);
  await pressClose();
  await expect.poll(() => asked).toEqual(["host", "page", "host", "page"]);
  expect(await inPage(window, () => document.title)).toBe("Test");

  await inPage(window, () => {
    Object.assign(globalThis, { onbeforeunload: null });
  });
  const refuses = window.on("close", (close) => close.refuse());
  await pressClose();
  await expect.poll(() => asked.length).toBe(5);
  expect(window.closed).toBe(false);
  refuses();
  const gone = closed(window);
  await pressClose();
  await gone;
  expect(shell.windows).not.toContain(window);
});

test("a page that wants to stay survives a reload unless the host overrides it", async () => {
  const { inPage } = desk;
  const window = await desk.open();
  await inPage(window, () => {
    document.title = "unsaved";
    addEventListener("beforeunload", (event) => event.preventDefault());
  });
  const stayed = new Promise<void>((resolve) => window.on("stay", () => resolve()));
  window.reload();
  await stayed;
  expect(await inPage(window, () => document.title)).toBe("unsaved");
  window.on("stay", (stay) => stay.override());
  const loaded = new Promise((resolve) => window.on("loaded", resolve));
  window.reload();
  await loaded;
  expect(await inPage(window, () => document.title)).toBe("Test");
  window.destroy();
});

test("a hidden window works at full size and is shown when ready", async () => {
  const { shell, inPage } = desk;
  const window = shell.open({
    role: "main",
    address: "/index.html",
    bounds: { x: 100, y: 50, width: 1000, height: 700 },
    visible: false,
  });
  const look = () =>
    inPage(window, async () => {
      await new Promise(requestAnimationFrame);
      return { seen: document.visibilityState, width: innerWidth, x: screenX };
    });
  await new Promise<void>((resolve) => window.on("ready", resolve));
  expect(window.state).toMatchObject({ visible: false, mode: "normal" });
  await expect.poll(look).toMatchObject({ seen: "visible", width: 1000 });
  window.show();
  await expect.poll(look).toEqual({ seen: "visible", width: 1000, x: 100 });
  await expect
    .poll(() => window.state)
    .toMatchObject({ visible: true, bounds: { x: 100, y: 50, width: 1000, height: 700 } });
  window.destroy();
});

test("a window that is reloaded before its page has come still gets it", async () => {
  const window = desk.shell.open({ role: "preview", address: "/index.html", visible: false });
  window.reload();
  await new Promise((resolve) => window.on("loaded", resolve));
  expect(await desk.inPage(window, () => document.title)).toBe("Test");
  window.destroy();
});

test("loading again means a new document, also for the same route", async () => {
  const { inPage } = desk;
  const window = await desk.open({ address: "/index.html#/a" });
  for (const address of ["/index.html#/a", "/index.html#/b", "/index.html?x=1#/b"]) {
    await inPage(window, () => (document.title = "old"));
    expect(await window.load(address)).toBe(true);
    expect(await inPage(window, () => [document.title, location.href.slice(location.origin.length)])).toEqual([
      "Test",
      address,
    ]);
    expect(window.page?.address.endsWith(address)).toBe(true);
  }
  expect(await window.load("https://example.com/")).toBe(false);
  window.destroy();
});
