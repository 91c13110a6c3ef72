import { act, cleanup, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { type CenterTask, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { PanelTransferList } from "./transfer-list.tsx";

const upload = (id: string, status: CenterTask["status"]) =>
  ({ id, status, type: "upload", title: id, targetPath: "/", totalBytes: 9, children: [] }) as unknown as CenterTask;

test("what failed is cleared only after a question, and only what that was about", async () => {
  const asked: string[] = [];
  const nothing = { revision: 0, tasks: [], runningCount: 0, failedCount: 0, updatedAt: 0 };
  const tell = async (...what: string[]) => (asked.push(what.join(" ")), nothing);
  globalThis.desktop = { tasks: { clear: tell, remove: tell } } as never;
  onTestFinished(() => {
    cleanup();
    globalThis.desktop = undefined;
    useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true);
  });
  const show = (...tasks: CenterTask[]) => act(() => useTaskCenterStore.setState({ tasks, activeTab: "upload" }));
  const press = (name: string) => act(() => screen.getByRole("button", { name }).click());
  show(upload("a", "completed"), upload("b", "failed"));
  await renderInRouter(<PanelTransferList />);
  press("Clear finished");
  expect(asked).toEqual(["upload completed"]);
  for (const answer of ["Keep them", "Remove"]) {
    show(upload("b", "failed"));
    press("Clear failed");
    await screen.findByRole("alertdialog", { name: "Remove 1 failed item?" });
    show(upload("b", "failed"), upload("c", "failed"));
    press(answer);
    await waitFor(() => expect(screen.queryByRole("alertdialog")).toBeNull());
  }
  await waitFor(() => expect(asked).toEqual(["upload completed", "b"]));
});

test("the transfer that is shown stays under the pointer when it ends and when another one fails", async () => {
  const show = (...tasks: CenterTask[]) => act(() => useTaskCenterStore.setState({ tasks, activeTab: "upload" }));
  onTestFinished(() => {
    cleanup();
    useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true);
  });
  show(upload("first.zip", "running"), upload("second.zip", "running"));
  await renderInRouter(<PanelTransferList />);
  const shown = () => screen.getByRole("heading").textContent;
  expect(shown()).toBe("first.zip");
  show(upload("first.zip", "completed"), upload("second.zip", "running"), upload("third.zip", "failed"));
  expect(shown()).toBe("first.zip");
});

test("the second click of a double click on “Cancel transfer” doesn't take the cancelled one off the list", async () => {
  const asked: string[] = [];
  const tasks = [upload("a", "cancelled")];
  const cancelled = { revision: 1e9, tasks, runningCount: 0, failedCount: 0, updatedAt: 0 };
  const tell = (what: string) => async () => (asked.push(what), cancelled);
  globalThis.desktop = { tasks: { cancel: tell("cancel"), remove: tell("remove") } } as never;
  onTestFinished(() => {
    cleanup();
    globalThis.desktop = undefined;
    useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true);
  });
  act(() => useTaskCenterStore.setState({ tasks: [upload("a", "running")], activeTab: "upload" }));
  await renderInRouter(<PanelTransferList />);
  fireEvent.click(screen.getAllByRole("button", { name: "Cancel transfer" })[0]!, { detail: 1 });
  const [remove] = await screen.findAllByRole("button", { name: "Remove from list" });
  fireEvent.click(remove!, { detail: 2 });
  expect(asked).toEqual(["cancel"]);
  fireEvent.click(remove!, { detail: 1 });
  expect(asked).toEqual(["cancel", "remove"]);
});
