import { cleanup, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { trackWith } from "#src/services/tracking/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { useOpenedFromChat } from "#src/stores/im-channel/opened-from-chat.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { attachmentsFromWireList } from "#src/utils/chat/timeline/card-from-wire.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ChannelConnectCard } from "./channel-card.tsx";

const CHAT = "morvane:u1:main:s1";

async function show(messengers: string[], prepare?: (device: SimulatedDevice) => void) {
  const page = await connectedPage(prepare);
  onTestFinished(cleanup);
  await expect.poll(() => useWorkspaceStore.getState().fetchAgents()).toBe(true);
  const payload = { channel_kind: messengers[0], providers: messengers };
  const asked = attachmentsFromWireList([{ id: "a", kind: "channel.connect", state: "active", payload }]) ?? [];
  await renderInRouter(<ChannelConnectCard attachment={asked[0]!} convId={CHAT} />);
  return page;
}

test("who is asked for a messenger that the device refuses reads why, and isn't sent to the settings in vain", async () => {
  await show(["telegram", "wecom"], ({ messengers }) => {
    messengers.channels = [];
    messengers.traits.region = "cn";
  });
  await screen.findByText("Telegram isn’t offered where your device is.");
  const names = screen.getAllByRole("button").map((button) => button.getAttribute("aria-label") ?? button.textContent);
  expect(names.filter((name) => /Telegram|WeCom/i.test(name))).toEqual([expect.stringMatching(/WeCom/i)]);
});

test("a messenger that was set up for a chat is counted once", async () => {
  const mayTellCloud = () => false;
  trackWith({ device: getCurrentLocalServerClient, mayTellCloud });
  onTestFinished(() => trackWith({ device: () => undefined, mayTellCloud }));
  const opened = { [JSON.stringify([CHAT, "a"])]: "lark" };
  const { home } = await show(["lark"], () => useOpenedFromChat.setState(opened));
  const counted = () => home.world.journal.entries.filter(({ path }) => path === "/api/v1/tracking/event");
  await expect.poll(counted).toHaveLength(1);
  expect(useOpenedFromChat.getState()).toEqual({});
});
