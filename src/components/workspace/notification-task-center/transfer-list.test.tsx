import { act, cleanup, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { type CenterTask, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { PanelTransferList } from "./transfer-list.tsx";

test("the transfer that is shown stays under the pointer when it ends and when another one fails", async () => {
  const upload = (id: string, status: CenterTask["status"]) =>
    ({ id, status, type: "upload", title: id, targetPath: "/", totalBytes: 9, children: [] }) as unknown as CenterTask;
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
