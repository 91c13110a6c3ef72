import type { Locator, Page } from "playwright-core";

/** Until what it shows has stood still for some frames. */
export const standsStill = (scroller: Locator) =>
  scroller.evaluate(async (scroller) => {
    for (let [still, top] = [0, scroller.scrollTop]; still < 12; still = scroller.scrollTop === top ? still + 1 : 0) {
      top = scroller.scrollTop;
      await new Promise(requestAnimationFrame);
    }
  });

export const scrolled = (page: Page) => standsStill(page.locator("[data-chat-history]"));

/** What the reader sees: the place of a row, by default of the first one in view, and how far the end is away. */
export const view = (page: Page, id?: string) =>
  page.evaluate((id) => {
    const scroller = document.querySelector("[data-chat-history]")!;
    const { top, height } = scroller.getBoundingClientRect();
    const rows = [...document.querySelectorAll("[data-chat-message-row]")];
    const row = rows.find((row) => (id ? row.id === id : row.getBoundingClientRect().bottom > top + 1));
    return {
      row: row?.id ?? "",
      at: row ? row.getBoundingClientRect().top - top : Number.NaN,
      toEnd: scroller.scrollHeight - scroller.scrollTop - height,
      drawn: rows.length,
    };
  }, id);
