import { act, cleanup, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { renderInRouter } from "#test/support/in-router.tsx";
import { WorkspaceDeviceAccess } from "./device-access.tsx";

afterEach(cleanup);

test("a browser shows the way to another device in place of the workspace, and leads back from it", async () => {
  const router = await renderInRouter(
    <WorkspaceDeviceAccess>workspace</WorkspaceDeviceAccess>,
    "/workspace/chat/main?conversationId=c&settings=connect-device",
  );
  await screen.findByRole("heading", { name: "Add your device" });
  expect(screen.queryByText("workspace")).toBeNull();
  await act(async () => screen.getByRole("button", { name: "Back" }).click());
  expect(await screen.findByText("workspace")).toBeTruthy();
  expect(router.state.location.href).toBe("/workspace/chat/main?conversationId=c");
});
