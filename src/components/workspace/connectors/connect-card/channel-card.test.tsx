import { cleanup, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { attachmentsFromWireList } from "#src/utils/chat/timeline/card-from-wire.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ChannelConnectCard } from "./channel-card.tsx";

test("who is asked for a messenger that the device refuses reads why, and isn't sent to the settings in vain", async () => {
  await connectedPage(({ messengers }) => {
    messengers.channels = [];
    messengers.traits.region = "cn";
  });
  onTestFinished(cleanup);
  await expect.poll(() => useWorkspaceStore.getState().fetchAgents()).toBe(true);
  const payload = { channel_kind: "telegram", providers: ["wecom"] };
  const asked = attachmentsFromWireList([{ id: "a", kind: "channel.connect", state: "active", payload }]) ?? [];
  await renderInRouter(<ChannelConnectCard attachment={asked[0]!} convId="morvane:u1:main:s1" />);
  await screen.findByText("Telegram isn’t offered where your device is.");
  const names = screen.getAllByRole("button").map((button) => button.getAttribute("aria-label") ?? button.textContent);
  expect(names.filter((name) => /Telegram|WeCom/i.test(name))).toEqual([expect.stringMatching(/WeCom/i)]);
});
