import { createMemoryHistory } from "@tanstack/react-router";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { emptyChatState } from "#src/stores/chat/state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { turnFeedback } from "#src/stores/chat/turn-feedback.ts";
import { acquireChatUxSessionLease, installChatUxSessionLifecycle } from "./lease.ts";

const history = createMemoryHistory({ initialEntries: ["/workspace/chat"] });
/** The sessions of whose turns the screen still knows something. */
const known = () => [...useChatStore.getState().feedbackPhaseByTurn.values()].map(({ convId }) => convId);
const show = (id: string) => {
  turnFeedback.setTurnFeedback(`turn-${id}`, id, "preparing", undefined, "main");
  return acquireChatUxSessionLease(id);
};
const soon = () => Promise.resolve();

beforeEach(() => {
  useChatStore.setState(emptyChatState());
  onTestFinished(installChatUxSessionLifecycle(history));
});

test("what the screen knows of a conversation lasts until nothing shows it", async () => {
  const [first, second] = [show("a"), show("a")];
  first();
  first();
  await soon();
  expect(known()).toEqual(["a"]);
  second();
  // Another view takes over in the same breath.
  const third = acquireChatUxSessionLease("a");
  await soon();
  expect(known()).toEqual(["a"]);
  third();
  await soon();
  expect(known()).toEqual([]);
});

test("a running turn and the page's address keep it", async () => {
  useChatStore.setState({ turnIdBySession: new Map([["a", "t"]]) });
  history.push("/workspace/chat/main?conversationId=b");
  for (const id of ["a", "b", "c"]) show(id)();
  await soon();
  expect(known()).toEqual(["a", "b"]);
  useChatStore.setState({ turnIdBySession: new Map() });
  expect(known()).toEqual(["b"]);
  history.push("/workspace/files");
  expect(known()).toEqual([]);
});

test("more conversations than can be kept end at once", async () => {
  const ends = Array.from({ length: 64 }, (_, at) => acquireChatUxSessionLease(`s${at}`));
  show("one more")();
  expect(known()).toEqual([]);
  ends.forEach((end) => end());
  await soon();
});
