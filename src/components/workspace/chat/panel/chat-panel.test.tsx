import { cleanup, fireEvent, screen } from "@testing-library/react";
import { onTestFinished, test, vi } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ChatPanel } from "./chat-panel.tsx";

test("what is sent from a new chat is in sight while the device is still being looked for", async () => {
  await chatForTest();
  onTestFinished(cleanup);
  // A page without a style sheet has no times to move by.
  const moving = vi.spyOn(Element.prototype, "animate").mockReturnValue({} as Animation);
  onTestFinished(() => moving.mockRestore());
  useConnectionStore.setState({ phase: "connecting_lan", result: null });
  await renderInRouter(<ChatPanel agent={{ id: "main", name: "Tolv" }} conversationId={null} landing />);
  fireEvent.click(screen.getByRole("button", { name: /^Sum up the letters/ }));
  await screen.findByRole("article", { name: "You" });
});
