import { cleanup, fireEvent, screen } from "@testing-library/react";
import { onTestFinished, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ChatPanel } from "./chat-panel.tsx";

test("what is sent from a new chat is in sight while the device is still being looked for", async () => {
  await chatForTest();
  onTestFinished(cleanup);
  // The composer moves to its new place by the style sheet's times.
  const { style } = document.documentElement;
  style.cssText = "--motion-small: 1ms; --motion-expand: 1ms; --motion-ease-expand: linear";
  onTestFinished(() => void (style.cssText = ""));
  useConnectionStore.setState({ phase: "connecting_lan", result: null });
  await renderInRouter(<ChatPanel agent={{ id: "main", name: "Tolv" }} conversationId={null} landing />);
  fireEvent.click(screen.getByRole("button", { name: /^Sum up the letters/ }));
  await screen.findByRole("article", { name: "You" });
});
