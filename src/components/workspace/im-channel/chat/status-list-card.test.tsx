import { cleanup, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { IMStatusListCard } from "./status-list-card.tsx";

test("a chat says which messengers its device refuses before anybody has made a bot there", async () => {
  const { device } = await connectedPage(({ messengers }) => {
    messengers.channels = [];
    messengers.traits.region = "cn";
  });
  onTestFinished(cleanup);
  const agent = { id: "main", name: "Tolv" };
  await renderInRouter(<IMStatusListCard title="Messengers" deviceSn={device.sn} agent={agent} conversationId="c" />);
  await screen.findByText("Telegram isn’t offered where your device is.");
  expect(screen.queryAllByRole("button")).toEqual([]);
});
