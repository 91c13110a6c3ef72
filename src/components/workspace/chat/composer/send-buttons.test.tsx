import { act, fireEvent, render } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import {
  clearAllTurnCancelling,
  clearTurnCancelling,
  markTurnCancelling,
} from "#src/stores/chat/endings/cancelling.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { SendButtons } from "./send-buttons.tsx";

test("who comes back to a chat that is being stopped sees that", () => {
  useAuthStore.setState({ userInfo: { sub: "u", email: "", name: "", nickname: "", preferred_username: "" } });
  useConnectionStore.setState({ targetSn: "MT-1" });
  const shared = { conversationId: "a", canSend: false, willWait: false, isAwaitingFiles: false, onSend: () => {} };
  markTurnCancelling("t");
  const { getByRole, unmount } = render(<SendButtons {...shared} turnId="t" />);
  onTestFinished(() => {
    unmount();
    clearAllTurnCancelling();
    useAuthStore.setState({ userInfo: null });
    useConnectionStore.setState({ targetSn: null });
  });
  getByRole("button", { name: "Stopping" });
  act(() => clearTurnCancelling("t"));
  getByRole("button", { name: "Stop" });
});

test("a double click on Send doesn't stop what it has sent; a click and Escape do", () => {
  const { cancelCurrentTurn } = useChatStore.getState();
  const stopped: (string | undefined)[] = [];
  useChatStore.setState({ cancelCurrentTurn: async (convId) => void stopped.push(convId) });
  const nothing = () => {};
  const shared = {
    conversationId: "a",
    canSend: false,
    willWait: false,
    isAwaitingFiles: false,
    onSend: nothing,
  };
  const { getByRole, rerender, unmount } = render(<SendButtons {...shared} turnId="t" />);
  onTestFinished(() => {
    unmount();
    useChatStore.setState({ cancelCurrentTurn });
  });
  fireEvent.click(getByRole("button"), { detail: 2 });
  expect(stopped).toEqual([]);
  fireEvent.click(getByRole("button"), { detail: 1 });
  expect(stopped).toEqual(["a"]);

  rerender(<SendButtons {...shared} conversationId="b" turnId="next" />);
  const escape = { key: "Escape", code: "Escape" };
  const elsewhere = document.body.appendChild(document.createElement("input"));
  fireEvent.keyDown(elsewhere, escape);
  elsewhere.remove();
  expect(stopped).toEqual(["a"]);
  fireEvent.keyDown(document.body, escape);
  expect(stopped).toEqual(["a", "b"]);
});
