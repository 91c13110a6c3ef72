import { fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { PictureRow } from "./picture-row.tsx";

test("a picture that was changed since it was looked at is fetched anew when it is opened again", async () => {
  const client = { ...createLocalServerClient("10.0.0.2", "MVT1"), ensureAuth: () => Promise.resolve() };
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ phase: "connected", result: connectionTo("MVT1", client) });
  const now = vi.spyOn(Date, "now");
  onTestFinished(() => now.mockRestore());
  render(<PictureRow pictures={[{ name: "Lake", path: "/lake.png" }]} align="left" />);
  const openedAt = async (time: number) => {
    now.mockReturnValue(time);
    fireEvent.click(screen.getByRole("button", { name: "Lake" }));
    const { src } = (await screen.findByRole("dialog")).querySelector("img")!;
    fireEvent.click(screen.getByRole("button", { name: "Close" }));
    return src;
  };
  expect(await openedAt(1)).not.toBe(await openedAt(2));
});
