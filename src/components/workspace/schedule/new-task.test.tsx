import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { draftsForTest, signInAnew } from "#test/support/drafts-for-test.ts";
import { ScheduledTaskEditDialog } from "./form/edit-dialog.tsx";
import { CreateByFormDialog } from "./new-task.tsx";

const text = () => screen.getByLabelText<HTMLTextAreaElement>("What should be done?");

const create = () => {
  render(
    <KitProvider>
      <CreateByFormDialog agentId="main" onClose={() => {}} />
    </KitProvider>,
  );
  return text();
};

test("what a new task should do is still there after its form went with the page, and goes when its writer closes it", async () => {
  draftsForTest();
  const open = () => {
    cleanup();
    return create();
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

const edit = (id: string, prompt = "Which are due?") => {
  const job = { id, name: "Books", prompt, schedule: { kind: "cron", expr: "0 9 * * *" } };
  const others = { open: true, onClose: () => {}, onEditInChat: () => {}, onSave: async () => {} };
  render(
    <KitProvider>
      <ScheduledTaskEditDialog job={job as never} {...others} />
    </KitProvider>,
  );
  return text();
};

test("what was changed in a task when the session ended stands in its form again, and in no other", () => {
  draftsForTest();
  fireEvent.change(edit("a"), { target: { value: "Which are due this week?" } });
  signInAnew();
  expect(edit("b").value).toBe("Which are due?");
  cleanup();
  expect(edit("a").value).toBe("Which are due this week?");
});

test("of a name that has changed on the device since the newer one stands in the form, of a text the words of both", () => {
  draftsForTest();
  fireEvent.change(edit("a"), { target: { value: "Which are due this week?" } });
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Library" } });
  signInAnew();
  expect(edit("a", "Which are overdue?").value).toBe("Which are due this week?\nWhich are overdue?");
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Library");
});

test.each([
  ["a new task", () => create()],
  ["a task that is changed", () => edit("a")],
])("the day that %s is planned for stays the same when its form is opened again on another day", (_, open) => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2027, 2, 1, 10) });
  onTestFinished(() => void vi.useRealTimers());
  draftsForTest();
  const day = () => screen.getByLabelText<HTMLInputElement>("Date").value;
  open();
  fireEvent.click(screen.getByRole("radio", { name: "Once" }));
  const planned = day();
  signInAnew();
  vi.setSystemTime(new Date(2027, 2, 4, 10));
  open();
  expect(day()).toBe(planned);
});
