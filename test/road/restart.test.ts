import { expect, test } from "vitest";
import { startApplication } from "../support/application.ts";
import { ask, signIn } from "../support/sign-in.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const TIDES = "High tide is at 14:10 and low tide at 20:25.";

test("an application that was killed in the middle of an answer shows all of it at its next start, once", async () => {
  const home = await homeForTest({
    scenario: {
      name: "tides",
      turns: [
        {
          when: "tides",
          steps: [{ say: TIDES, holdAfter: 3, hold: "killed" }, { hold: "back" }, { say: " Bring boots." }],
        },
      ],
    },
  });
  const { holds, journal } = home.world;
  const folder = temporaryFolder();
  const first = await startApplication(folder, home.settings);
  const page = await signIn(await first.page());
  await ask(page, "When are the tides?");
  await holds.held("killed");
  await page.getByText("High tide is").waitFor();
  process.kill(first.pid, "SIGKILL");
  await first.ended;
  // Part of the answer comes while nobody is there to hear it.
  holds.release("killed");
  await holds.held("back");

  const again = await (await startApplication(folder, home.settings)).page();
  await again.locator("[data-conversation]").click();
  await again.getByText("20:25").waitFor();
  holds.release("back");
  await again.getByText("Bring boots.").waitFor();
  const said = await again.locator("[data-chat-message-row]").allInnerTexts();
  expect(said.map((text) => text.replaceAll(/\s+/g, " ").trim())).toEqual([
    "When are the tides?",
    expect.stringContaining(`${TIDES} Bring boots.`),
  ]);
  expect(journal.entries.filter(({ frame }) => frame?.type === "chat.send")).toHaveLength(1);
});
