import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { parseAppPlatformPending } from "#src/services/apps/platform-actions.ts";
import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import { AppPlatformActionDialog } from "../../generated-app/platform-actions/platform-action-dialog.tsx";
import { OptionChips } from "./choice-chips.tsx";
import { DeleteConfirmCard, PermissionPrompt, WorkspaceChangeCard } from "./decisions.tsx";

const open = { outcome: { state: "open" }, actions: {} } as const;
const nothing = async () => {};
const wishFor = (path: string) =>
  parseAppPlatformPending({ id: "1", app: "notes", action: "delete", params: { path } })!;
const asking = {
  client: createLocalServerClient("192.0.2.1", "MVT1"),
  appDisplayName: "",
  remaining: 0,
  onDone: nothing,
  onLater: nothing,
};

test.each([
  ["files to delete", (path: string) => <DeleteConfirmCard data={{ paths: [path] }} {...open} />],
  ["places to open", (path: string) => <PermissionPrompt request={{ paths: [path] }} {...open} onRespond={nothing} />],
  ["a change", (path: string) => <WorkspaceChangeCard data={{ description: "Tidy up", paths: [path] }} {...open} />],
  ["an answer", (label: string) => <OptionChips chips={[{ id: "1", label }]} onSelect={nothing} />],
  ["an app's wish", (path: string) => <AppPlatformActionDialog pending={wishFor(path)} {...asking} />],
])("a press that is on its way to %s doesn't count for what the device puts in its place", async (_, card) => {
  letAnswersRest(1);
  const { rerender } = render(card("/home/old.tmp"));
  const rests = () => screen.getAllByRole("button").at(-1)?.getAttribute("aria-disabled");
  await expect.poll(rests).toBe(null);
  rerender(card("/home/photos"));
  expect(rests()).toBe("true");
});

test("an answer that the agent offers shows also what only a machine would read in it", () => {
  render(<OptionChips chips={[{ id: "1", label: "The weather\u{e0073}\u{e0065}" }]} onSelect={nothing} />);
  expect(screen.getByRole("button").textContent).toBe("The weatherU+E0073 … ×2");
});
