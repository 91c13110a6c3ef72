import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { AppEditDialog } from "./edit-dialog.tsx";

test("words typed about an app go only at the user's word", async () => {
  const form = { name: "Pantry", description: "", icon: "", iconImage: "" };
  const onClose = vi.fn();
  render(
    <KitProvider>
      <AppEditDialog
        name="Pantry"
        form={form}
        changesOf={({ description }) => (description ? { description } : {})}
        onSave={async () => true}
        onClose={onClose}
      />
    </KitProvider>,
  );
  fireEvent.change(screen.getByLabelText("Description"), { target: { value: "What runs out this week" } });
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  await screen.findByText("Close without saving?");
  expect(onClose).not.toHaveBeenCalled();
});
