import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

export default {
  name: "From Enter to the sent message on the screen",
  unit: "ms",
  goal: { value: 100 },
  async prepare(scope) {
    const page = await openWorkspace(scope);
    let sent = 0;
    return {
      async ours() {
        const text = `Is it message ${sent++}?`;
        await page.locator("[data-chat-composer]").fill(text);
        await page.evaluate((wanted) => {
          const shown = new Promise<number>((resolve) => {
            let pressedAt = Number.NaN;
            addEventListener("keydown", ({ timeStamp }) => (pressedAt = timeStamp), { capture: true, once: true });
            const look = () => {
              const rows = [...document.querySelectorAll("[data-chat-message-row]")];
              if (rows.some(({ textContent }) => textContent.startsWith(wanted)))
                requestAnimationFrame(() => resolve(performance.now() - pressedAt));
              else requestAnimationFrame(look);
            };
            look();
          });
          Object.assign(globalThis, { shown });
        }, text);
        await page.keyboard.press("Enter");
        const took = await page.evaluate(() => (globalThis as unknown as { shown: Promise<number> }).shown);
        await page.getByText(`You said: ${text}`).waitFor();
        return took;
      },
    };
  },
} satisfies Row;
