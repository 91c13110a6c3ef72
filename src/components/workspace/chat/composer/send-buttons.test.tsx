import { fireEvent, render } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { SendButtons } from "./send-buttons.tsx";

test("a double click on Send doesn't stop what it has sent", () => {
  const { cancelCurrentTurn } = useChatStore.getState();
  const stopped: (string | undefined)[] = [];
  useChatStore.setState({ cancelCurrentTurn: async (convId) => void stopped.push(convId) });
  const shared = { conversationId: "a", canSend: false, willWait: false, isAwaitingFiles: false, onSend: () => {} };
  const { getByRole, unmount } = render(<SendButtons {...shared} turnId="t" />);
  onTestFinished(() => {
    unmount();
    useChatStore.setState({ cancelCurrentTurn });
  });
  fireEvent.click(getByRole("button"), { detail: 2 });
  expect(stopped).toEqual([]);
  fireEvent.click(getByRole("button"), { detail: 1 });
  expect(stopped).toEqual(["a"]);
});
