import { existsSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Page, Route } from "playwright-core";
import { expect, test } from "vitest";
import { root } from "#tools/build.ts";
import { componentPage, openProfile } from "../support/pages.ts";
import type { SceneWish, Stage } from "./scene-page.tsx";

declare const stage: Stage;
/** Timers, frames and listeners of the page that haven't ended. */
declare const open: Record<"timers" | "frames", Set<number>>;

/** Without a graphics card a picture costs what it shows: this one is small. */
async function openStage(model?: (route: Route, name: string) => Promise<void> | undefined): Promise<Page> {
  const profile = await openProfile({ viewport: { width: 360, height: 240 }, reducedMotion: "no-preference" });
  const page = await profile.newPage();
  await page.route(/\/(?:models|textures)\//, async (route) => {
    const path = new URL(route.request().url()).pathname;
    const file = join(root, "out/pages", path);
    await (model?.(route, path) ?? (existsSync(file) ? route.fulfill({ path: file }) : route.abort()));
  });
  await page.addInitScript(() => {
    const held = { timers: new Set<number>(), frames: new Set<number>() };
    Object.assign(globalThis, { open: held });
    const watch = (begin: string, end: string, kind: "timers" | "frames", once: boolean) => {
      const page = globalThis as unknown as Record<string, (...given: unknown[]) => number>;
      const [start, stop] = [page[begin]!.bind(globalThis), page[end]!.bind(globalThis)];
      page[begin] = (work, ...rest) => {
        const id = start(
          (...given: unknown[]) => {
            if (once) held[kind].delete(id);
            (work as (...given: unknown[]) => void)(...given);
          },
          ...rest,
        );
        held[kind].add(id);
        return id;
      };
      page[end] = (id) => {
        held[kind].delete(id as number);
        return stop(id);
      };
    };
    watch("setTimeout", "clearTimeout", "timers", true);
    watch("setInterval", "clearInterval", "timers", false);
    watch("requestAnimationFrame", "cancelAnimationFrame", "frames", true);
  });
  await page.goto(componentPage("test/office/scene-page.tsx"));
  return page;
}
const show = (page: Page, wish: SceneWish | null) => page.evaluate((given) => stage.show(given), wish);
const isComplete = (page: Page) =>
  page.waitForFunction(() => stage.scene?.isComplete === true, undefined, { timeout: 200_000 });

test("offices that are opened and left, also while they load, leave nothing behind", async () => {
  const page = await openStage();
  const tools = await page.context().newCDPSession(page);
  await tools.send("Performance.enable");
  const left = async () => {
    await tools.send("HeapProfiler.collectGarbage");
    const { metrics } = await tools.send("Performance.getMetrics");
    const listeners = metrics.find(({ name }) => name === "JSEventListeners")?.value;
    return page.evaluate(
      (known) => ({
        ...stage.count(),
        listeners: known,
        timers: open.timers.size,
        frames: open.frames.size,
        elements: document.querySelectorAll("*").length,
      }),
      listeners,
    );
  };
  let first: unknown;
  for (const [agents, waits] of [
    [3, true],
    [9, false],
    [5, true],
    [12, false],
  ] as const) {
    await show(page, { agents, working: 2 });
    if (waits) await isComplete(page);
    else await page.waitForFunction(() => stage.scene !== null);
    // Two more come, and it gets dark.
    await show(page, { agents: agents + 2, hour: 22 });
    await page.waitForTimeout(100);
    await show(page, null);
    await expect.poll(() => page.evaluate(() => open.timers.size + open.frames.size)).toBe(0);
    // Requests that were called off end a moment later, and their listeners with them.
    if (first) await expect.poll(left, { interval: 300 }).toEqual(first);
    else {
      await expect.poll(async () => isDeepStrictEqual(first, (first = await left())), { interval: 1000 }).toBe(true);
      expect(first).toMatchObject({ engines: 0, meshes: 0, textures: 0, timers: 0, frames: 0 });
    }
  }
});

test("who was elsewhere for an hour finds the office alive at once", async () => {
  const page = await openStage();
  await show(page, { agents: 2 });
  await isComplete(page);
  await page.waitForFunction(() => stage.scene!.framesDrawn > 8);
  const before = await page.evaluate(async () => {
    const scene = stage.scene!;
    // In the middle of a frame: what it takes can't be known any more.
    await new Promise<void>((resolve) => {
      const end = scene.drawn.add(() => {
        scene.setSuspended(true);
        end();
        resolve();
      });
    });
    const now = performance.now.bind(performance);
    performance.now = () => now() + 3_600_000;
    scene.setSuspended(false);
    return scene.framesDrawn;
  });
  await page.waitForFunction((drawn) => stage.scene!.framesDrawn > drawn + 3, before);
});

test("a plain piece stands where a model is missing, damaged or late, and the late one comes after all", async () => {
  const late = Promise.withResolvers<void>();
  const page = await openStage((route, name) => {
    if (name.endsWith("sofa-three-seat.glb")) return route.fulfill({ status: 404 });
    if (name.endsWith("coffee-counter.glb")) return route.fulfill({ body: "glTF, or what is left of it" });
    if (name.endsWith("treadmill.glb"))
      return late.promise.then(() => route.fulfill({ path: join(root, "out/pages", name) }));
    return undefined;
  });
  await show(page, { agents: 2 });
  await isComplete(page);
  const blocks = () => page.evaluate(() => stage.named("stand-in").map((name) => name.replace(/.*\/|\.glb/g, "")));
  // On a busy computer others are late, too.
  await expect
    .poll(async () => (await blocks()).toSorted())
    .toEqual(["coffee-counter", "sofa-three-seat", "treadmill"]);
  late.resolve();
  await expect.poll(blocks).not.toContain("treadmill");
  expect(await page.evaluate(() => [stage.named("treadmill").length > 0, stage.failures])).toEqual([true, []]);
});

test("an office of which no model comes says so, for then a list serves better", async () => {
  const page = await openStage((route) => route.abort());
  await show(page, { agents: 3 });
  await expect.poll(() => page.evaluate(() => stage.failures)).toEqual(["Error: No model has come"]);
  expect(await page.evaluate(() => stage.scene?.isComplete)).toBe(false);
});

test("120 desks are drawn in no more strokes than six, and a lost picture comes back", async () => {
  const page = await openStage();
  const strokes: number[] = [];
  for (const agents of [6, 120]) {
    await show(page, { agents, isReduced: true });
    await isComplete(page);
    // Cars and figures come and go; furniture and houses stay.
    strokes.push(await page.evaluate(() => stage.named("town ").length));
    if (agents === 6) await show(page, null);
  }
  expect(strokes[1]).toBeLessThanOrEqual(strokes[0]!);

  await page.evaluate(() => {
    const lose = document.querySelector("canvas")!.getContext("webgl2")!.getExtension("WEBGL_lose_context")!;
    lose.loseContext();
    setTimeout(() => lose.restoreContext(), 300);
  });
  const drawn = await page.evaluate(() => stage.scene!.framesDrawn);
  await page.waitForFunction((before) => stage.scene!.framesDrawn > before + 1, drawn);
  expect(await page.evaluate(() => stage.failures)).toEqual([]);
});
