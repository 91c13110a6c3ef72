import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { startChatDraftScopeLifecycle, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { CreateByFormDialog } from "./new-task.tsx";

test("what a new task should do is still there after its form went with the page, and goes when its writer closes it", async () => {
  useAuthStore.setState({ userInfo: { sub: "u1" } as never });
  useConnectionStore.setState({ targetSn: "MVT1" });
  const end = startChatDraftScopeLifecycle();
  onTestFinished(() => {
    cleanup();
    end();
    useDraftStore.getState().clearAll();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    useAuthStore.setState({ userInfo: null });
  });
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
