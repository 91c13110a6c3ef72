import { act, render, screen } from "@testing-library/react";
import { onTestFinished, test } from "vitest";
import { fillStorage } from "#test/support/full-storage.ts";
import { setAgentOfficeEnabled, useAgentOfficeEnabled } from "./preferences.ts";

const KEY = "morvane_agent_office_enabled_v1";
const Office = () => (useAgentOfficeEnabled() ? "on" : "off");

test("the office can be switched off with a full storage, until another window says otherwise", () => {
  const elsewhere = (key: string | null) => act(() => void dispatchEvent(new StorageEvent("storage", { key })));
  onTestFinished(() => elsewhere(null));
  render(<Office />);
  const makeRoom = fillStorage();
  onTestFinished(makeRoom);
  act(() => setAgentOfficeEnabled(false));
  screen.getByText("off");
  elsewhere("morvane_theme");
  screen.getByText("off");
  elsewhere(KEY);
  screen.getByText("on");
  act(() => setAgentOfficeEnabled(false));
  // All was deleted: that names no key.
  elsewhere(null);
  screen.getByText("on");
});
