import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeleteChooserStore } from "#src/stores/device-files/delete-chooser.ts";
import { DeleteChooserDialog } from "./delete-chooser-dialog.tsx";

afterEach(() => {
  cleanup();
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
});

test.each([
  ["another device is in use", () => act(() => useConnectionStore.setState({ targetSn: "B2" }))],
  ["the workspace is left", cleanup],
])("whether files are deleted isn't asked any more once %s", async (_, leave) => {
  useConnectionStore.setState({ targetSn: "A1" });
  render(<DeleteChooserDialog />);
  const nothing = () => {};
  act(() => useDeleteChooserStore.getState().open({ mode: "choose", count: 2, onTrash: nothing, onDelete: nothing }));
  await screen.findByRole("alertdialog");
  leave();
  expect(useDeleteChooserStore.getState().request).toBeNull();
});
