import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { draftsForTest } from "#test/support/drafts-for-test.ts";
import { CreateByFormDialog } from "./new-task.tsx";

test("what a new task should do is still there after its form went with the page, and goes when its writer closes it", async () => {
  draftsForTest();
  const open = () => {
    cleanup();
    render(
      <KitProvider>
        <CreateByFormDialog agentId="main" onClose={() => {}} />
      </KitProvider>,
    );
    return screen.getByLabelText<HTMLTextAreaElement>("What should be done?");
  };
  fireEvent.change(open(), { target: { value: "Which library books are due?" } });
  expect(open().value).toBe("Which library books are due?");
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  fireEvent.click(await screen.findByRole("button", { name: "Leave it" }));
  await expect.poll(() => useDraftStore.getState().draftsByConv).toEqual({});
  expect(open().value).toBe("");
});
