import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { TVDisplayModal } from "./tv-display-modal.tsx";

afterEach(cleanup);

test("a screen is connected and let go, and one that can't be reached stays as it was", async () => {
  const { client, device } = await clientForTest();
  const connected: string[] = [];
  render(
    <TVDisplayModal
      open
      client={client}
      onClose={() => {}}
      onConnected={({ connection_state: state }) => void connected.push(state)}
    />,
  );
  fireEvent.click(await screen.findByRole("button", { name: "Connect" }));
  fireEvent.click(await screen.findByRole("button", { name: "Disconnect" }));
  await screen.findByRole("button", { name: "Connect" });
  expect(connected).toEqual(["connected"]);
  const [target] = await client.listTVTargets();
  device.fail(`PUT /api/v1/tv/targets/${target?.target_id}/connection`, { status: 500 });
  fireEvent.click(screen.getByRole("button", { name: "Connect" }));
  await screen.findByRole("alert");
  expect(screen.getByRole("button", { name: "Connect" })).toBeDefined();
});
