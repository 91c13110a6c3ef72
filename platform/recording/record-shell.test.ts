import { expect, test } from "vitest";
import type { ShellWindow } from "../shell.ts";
import { recordShell } from "./record-shell.ts";

const ready = (window: ShellWindow) => new Promise<void>((resolve) => window.on("ready", resolve));

async function oneWindow(options: Parameters<typeof recordShell>[0] = {}) {
  const recorded = recordShell(options);
  const window = recorded.shell.open({ role: "main", address: "/index.html#/chat", start: { role: "main" } });
  await ready(window);
  return { ...recorded, window, page: recorded.pageOf(window) };
}

test("a page and the host talk through channels until the page is left", async () => {
  const { shell, window, page } = await oneWindow();
  const heard: unknown[] = [];
  const ended: string[] = [];
  page.port.on("news", (value) => heard.push(value));
  shell.handle("whoami", (argument, { window, page }) => {
    page.life.add(() => ended.push("lease"));
    return { role: window.role, argument, nothing: undefined };
  });
  const off = shell.handle("broken", () => {
    throw new Error("no luck");
  });

  expect(page.port.start).toEqual({ role: "main" });
  expect(await page.port.request("whoami", { a: 1 })).toEqual({ role: "main", argument: { a: 1 } });
  expect(page.port.requestNow("whoami")).toEqual({ role: "main" });
  await expect(page.port.request("broken")).rejects.toThrow("no luck");
  off();
  await expect(page.port.request("broken")).rejects.toThrow('nothing answers "broken"');

  const oldPage = window.page;
  window.send("news", 1);
  await window.load("/index.html#/other");
  oldPage?.send("news", 2);
  window.send("news", 3);
  expect(heard).toEqual([1]);
  expect(ended).toEqual(["lease", "lease"]);
  await expect(page.port.request("whoami")).rejects.toThrow("the page is gone");
});

test("a refused close or quit leaves every window standing", async () => {
  const { shell, window, page, asked } = await oneWindow();
  const second = shell.open({ role: "preview", address: "/preview.html" });
  await ready(second);
  page.wantsToStay = true;

  expect(await shell.quit()).toBe(false);
  expect(shell.windows).toEqual([window, second]);
  expect(asked.some(({ what }) => what === "destroy" || what === "end")).toBe(false);

  const order: string[] = [];
  window.on("stay", (stay) => stay.override());
  const off = second.on("close", (close) => close.refuse());
  expect(await second.close()).toBe(false);
  expect(await shell.quit()).toBe(false);
  off();
  for (const name of ["before-quit", "will-quit", "ended", "all-closed"] as const)
    shell.on(name, () => order.push(name));
  expect(await shell.quit()).toBe(true);
  expect(order).toEqual(["before-quit", "will-quit", "ended"]);
  expect(shell.windows).toEqual([]);
});

test("windows keep their least size and return to their place", async () => {
  const { window, system } = await oneWindow();
  window.change({ leastSize: { width: 1024, height: 700 } });
  const place = { x: 100, y: 50, width: 1100, height: 800 };
  window.setBounds(place);
  window.setMode("maximized");
  expect(window.state).toMatchObject({ bounds: { x: 0, y: 0, width: 1920, height: 1040 }, normalBounds: place });
  window.setMode("normal");
  expect(window.state.bounds).toEqual(place);
  system.windowBecomes(window, { bounds: { ...place, width: 300 } });
  expect(window.state.bounds).toEqual({ ...place, width: 1024 });
  // A system that insists isn't fought.
  system.windowBecomes(window, { bounds: { ...place, width: 300 } });
  expect(window.state.bounds.width).toBe(300);
  window.setBounds(place);
  window.change({ maximizable: false, resizable: false });
  system.windowBecomes(window, { bounds: { ...place, x: 120, height: 900 } });
  expect(window.state.bounds).toEqual({ ...place, x: 120 });
  system.windowBecomes(window, { mode: "maximized", bounds: { x: 0, y: 0, width: 1920, height: 1040 } });
  expect(window.state.mode).toBe("normal");
  window.setMode("maximized");
  expect(window.state.mode).toBe("normal");
});

test("pages stay on their own path unless the host allows more, and open no windows", async () => {
  const refused: string[] = [];
  const navigation = { refused: (address: string, way: string) => void refused.push(`${way} ${address}`) };
  const strict = await oneWindow({ navigation });
  expect(strict.page.follows("/index.html#/settings")).toBe(true);
  expect(strict.page.follows("/other.html")).toBe(false);
  expect(strict.page.follows("https://example.com/")).toBe(false);
  strict.page.opensWindow("https://example.com/new");
  expect(refused).toEqual([
    "navigation http://app.shell.localhost/other.html",
    "navigation https://example.com/",
    "new-window https://example.com/new",
  ]);
  const wide = await oneWindow({ navigation: { ...navigation, allows: () => true } });
  expect(wide.page.follows("/other.html")).toBe(true);
  expect(wide.page.follows("https://example.com/")).toBe(false);
});

test("the longest served path answers", async () => {
  const { shell, page } = await oneWindow();
  shell.serve("/", () => new Response("page"));
  const off = shell.serve("/media", async (request) => new Response(`media ${await request.text()}`));
  const read = async (path: string, body?: string) =>
    (await page.fetch(path, body ? { method: "POST", body } : {})).text();
  expect(await read("/media/a/b", "bytes")).toBe("media bytes");
  expect(await read("/mediator")).toBe("page");
  off();
  expect(await read("/media")).toBe("page");
});
