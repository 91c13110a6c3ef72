import { cleanup, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";
import { useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ShortcutSettingsPage } from "./shortcut-settings-page.tsx";

afterEach(() => {
  cleanup();
  useShortcutStore.getState().resetAll();
  localStorage.clear();
});

const newChat = () => useShortcutStore.getState().getBinding("new-session")?.code;

test.each([
  ["{Control>}[KeyL]{/Control}", "Changed", "KeyL"],
  ["{Control>}[Comma]{/Control}", "“Open settings” uses these keys", "KeyN"],
  ["{Control>}[KeyC]{/Control}", "The system uses these keys", "KeyN"],
  ["[ArrowUp]", "These keys can’t be used", "KeyN"],
  ["{Escape}", "Nothing changed", "KeyN"],
])("%s for a new chat reads: %s", async (keys, message, code) => {
  await renderInRouter(<ShortcutSettingsPage />);
  const described = (description: RegExp) => screen.getByRole("button", { name: "Change keys: New chat", description });
  await userEvent.click(described(/^Ctrl.* N$/));
  described(/^Press the keys$/);
  await userEvent.keyboard(keys);
  expect([screen.getByRole("status").textContent, newChat()]).toEqual([message, code]);
});

test("keys that can't be kept are refused, and those before still work", async () => {
  await renderInRouter(<ShortcutSettingsPage />);
  const makeRoom = fillStorage();
  await userEvent.click(screen.getByRole("button", { name: "Remove keys: New chat" }));
  makeRoom();
  expect([screen.getByRole("status").textContent, newChat()]).toEqual([
    "Couldn’t save this. The old shortcut still works.",
    "KeyN",
  ]);
});

test("who removes keys or takes that back goes on in the same row", async () => {
  await renderInRouter(<ShortcutSettingsPage />);
  for (const name of ["Remove keys: New chat", "Restore default: New chat"]) {
    await userEvent.click(screen.getByRole("button", { name }));
    expect([name, document.activeElement?.getAttribute("aria-label")]).toEqual([name, "Change keys: New chat"]);
    expect(screen.queryByRole("button", { name })).toBeNull();
  }
});
