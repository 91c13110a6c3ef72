import { expect, test } from "vitest";
import { HARDWARE_ENROLLMENT_INTENT_FENCE } from "#shared/chat-wire.ts";
import { connectedComputer } from "../computer/computer.ts";
import { ask } from "../support/sign-in.ts";

const wish = JSON.stringify({
  schema_version: "1",
  kind: "hardware",
  discovery_requested: true,
  requested_types: ["pc_node"],
});

test("an agent asks for this computer, and its user opens it to that chat alone, or to nobody", async () => {
  const { page, home } = await connectedComputer({
    scenario: {
      name: "computer",
      agents: [{ id: "main", name: "Tolv", isMain: true }],
      turns: [
        {
          when: "computer",
          steps: [{ say: `I need this computer.\n\n\`\`\`${HARDWARE_ENROLLMENT_INTENT_FENCE}\n${wish}\n\`\`\`` }],
        },
      ],
    },
  });
  await ask(page, "computer");
  await page.getByTestId("hardware-set-up").getByRole("button").click();
  const dialog = page.getByRole("dialog", { name: "This computer" });
  await dialog.getByRole("button", { name: "Let the chat use it" }).click();
  await dialog.getByText("can use it in the chat").waitFor();
  const grants = home.world.journal.entries.filter(
    ({ method, path }) => method !== "GET" && path.endsWith("/connectors/overrides"),
  );
  expect(grants.map(({ status }) => status)).toEqual([200]);

  await dialog.getByRole("switch", { name: "Let agents reach it" }).click();
  await dialog.getByText("No agent can reach it right now").waitFor();
  await dialog.getByRole("button", { name: "Close" }).last().click();
  await page.getByRole("button", { name: "This computer", exact: true }).waitFor();
});
