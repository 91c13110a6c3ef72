import { cleanup, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { enterSessionEpoch, epochAfter, getSessionEpoch } from "#src/utils/session/epoch.ts";
import { draftsForTest, signInAnew } from "#test/support/drafts-for-test.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ProposalCard } from "./proposal-card.tsx";

test("who fills in what an agent has left open keeps the fields, and what stands in them when the message comes back", async () => {
  draftsForTest();
  const open = async () => {
    cleanup();
    await renderInRouter(
      <ProposalCard draft={{ version: 3, kind: "custom_api" }} agentId="main" sessionId="s" cardKey="t" />,
    );
    return screen.findByRole<HTMLInputElement>("textbox", { name: "Name" });
  };
  const field = await open();
  await userEvent.type(field, "Garden");
  expect([field.isConnected, field.value]).toEqual([true, "Garden"]);
  expect((await open()).value).toBe("Garden");
  // The session ends by itself, and the page begins anew.
  signInAnew();
  enterSessionEpoch(epochAfter(getSessionEpoch()));
  expect((await open()).value).toBe("Garden");
  // Its message is scrolled away and comes back.
  expect((await open()).value).toBe("Garden");
  cleanup();
});
