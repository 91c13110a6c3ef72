import type { Scope } from "#shared/scope.ts";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

export default {
  name: "The next photo, from the key press until it is painted",
  unit: "ms",
  reference: "a bare picture of the same address",
  goal: { ratio: 1.5 },
  rounds: 20,
  async prepare(scope: Scope) {
    const page = await openWorkspace(scope, {}, 1000);
    await page.evaluate(() => (location.hash = "#/workspace/photos"));
    await page.locator("[data-timeline-index='3']").click();
    await page.locator("[data-filmstrip] img").first().waitFor();
    /** Goes on to the next photo, or draws the one in view once more, by itself. */
    const show = (isStep: boolean) =>
      page.evaluate(async (isStep) => {
        const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
        const inView = () => document.querySelector<HTMLImageElement>("[data-photo-stage] img");
        const press = () =>
          document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true }));
        // What is around the picture comes to rest first.
        await new Promise((resolve) => setTimeout(resolve, 400));
        const bare = new Image();
        // As large as ours, and in view: painting is part of the way.
        bare.style.cssText = "position:fixed;inset:0;z-index:99999;width:100%;height:100%;object-fit:contain";
        const address = inView()?.src ?? "";
        let begun: number;
        do {
          await frame();
          begun = performance.now();
          if (isStep) press();
          else {
            bare.src = address;
            document.body.append(bare);
          }
          await frame();
          // Films are passed by.
        } while (!inView());
        const picture = isStep ? inView() : bare;
        await picture?.decode();
        await frame();
        bare.remove();
        return performance.now() - begun;
      }, isStep);
    return { ours: () => show(true), reference: () => show(false) };
  },
} satisfies Row;
