import { ask } from "#test/support/sign-in.ts";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

export default {
  name: "From Enter to the sent message on another computer's screen",
  unit: "ms",
  goal: { value: 1000 },
  async prepare(scope) {
    const here = await openWorkspace(scope);
    await ask(here, "Is the first message there?");
    await here.getByText("You said: Is the first").waitFor();
    const storageState = await here.context().storageState();
    const elsewhere = await (await here.context().browser()!.newContext({ storageState })).newPage();
    await elsewhere.goto(here.url());
    await elsewhere.getByText("You said: Is the first").waitFor();
    let sent = 1;
    return {
      async ours() {
        const text = `Is message ${++sent} there?`;
        const shown = elsewhere.waitForFunction((wanted) => {
          const rows = [...document.querySelectorAll("[data-chat-message-row]")];
          return rows.some(({ textContent }) => textContent.startsWith(wanted)) && Date.now();
        }, text);
        const begun = Date.now();
        await ask(here, text);
        const took = Number(await (await shown).jsonValue()) - begun;
        await here.getByText(`You said: ${text}`).waitFor();
        return took;
      },
    };
  },
} satisfies Row;
