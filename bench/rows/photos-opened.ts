import type { Page } from "playwright-core";
import type { Scope } from "#shared/scope.ts";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

const [MANY, FEW] = [100_000, 1000];

/** Leaves the photos and comes back. Answers how long it takes until their pictures are there. */
const openPhotos = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const tiles = () => [...document.querySelectorAll<HTMLImageElement>("[data-timeline-index] img")];
    location.hash = "#/workspace/chat";
    while (tiles().length) await frame();
    const begun = performance.now();
    location.hash = "#/workspace/photos";
    while (tiles().length < 4 || tiles().some((tile) => !tile.complete)) await frame();
    return performance.now() - begun;
  });

export default {
  name: `The first photos of ${MANY.toLocaleString("en")}`,
  unit: "ms",
  reference: `of ${FEW.toLocaleString("en")}`,
  goal: { ratio: 1.3 },
  rounds: 12,
  async prepare(scope: Scope) {
    const many = await openWorkspace(scope, {}, MANY);
    // Both begin with the same days: the view holds as many pictures here as there.
    const few = await openWorkspace(scope, {}, { newest: FEW, of: MANY });
    return { ours: () => openPhotos(many), reference: () => openPhotos(few) };
  },
} satisfies Row;
