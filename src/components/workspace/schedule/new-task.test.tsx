import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { draftsForTest, signInAnew } from "#test/support/drafts-for-test.ts";
import { ScheduledTaskEditDialog } from "./form/edit-dialog.tsx";
import { CreateByFormDialog } from "./new-task.tsx";

const text = () => screen.getByLabelText<HTMLTextAreaElement>("What should be done?");

test("what a new task should do is still there after its form went with the page, and goes when its writer closes it", async () => {
  draftsForTest();
  const open = () => {
    cleanup();
    render(
      <KitProvider>
        <CreateByFormDialog agentId="main" onClose={() => {}} />
      </KitProvider>,
    );
    return text();
  };
  fireEvent.change(open(), { target: { value: "Which library books are due?" } });
  expect(open().value).toBe("Which library books are due?");
  // It belongs to the device for which it was begun.
  useConnectionStore.setState({ targetSn: "MVT2" });
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  fireEvent.click(await screen.findByRole("button", { name: "Leave it" }));
  await expect.poll(() => useDraftStore.getState().buckets).toEqual({});
  useConnectionStore.setState({ targetSn: "MVT1" });
  expect(open().value).toBe("");
});

test("what was changed in a task when the session ended stands in its form again, and in no other", () => {
  draftsForTest();
  const open = (id: string) => {
    const job = { id, name: "Books", prompt: "Which are due?", schedule: { kind: "cron", expr: "0 9 * * *" } };
    const others = { open: true, onClose: () => {}, onEditInChat: () => {}, onSave: async () => {} };
    render(
      <KitProvider>
        <ScheduledTaskEditDialog job={job as never} {...others} />
      </KitProvider>,
    );
    return text();
  };
  fireEvent.change(open("a"), { target: { value: "Which are due this week?" } });
  signInAnew();
  expect(open("b").value).toBe("Which are due?");
  cleanup();
  expect(open("a").value).toBe("Which are due this week?");
});
