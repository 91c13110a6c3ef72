import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useShortcutDestinationGuideStore } from "#src/stores/destination-guides/index.ts";
import { useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { useRest } from "../../use-rest.ts";
import { useRows } from "../handoffs/use-rows.ts";
import { LeftRail } from "./left-rail.tsx";
import { useBeginning } from "./place-beginnings.ts";
import { useRailLibrary } from "./rail-library.ts";
import { shownAppOf } from "./rail-pinned-apps.tsx";
import { type MoreItem, RailMoreNav } from "./rail-more-nav.tsx";
import { RailModeTabs } from "./rail-mode-tabs.tsx";

// What came before may have left the library open.
beforeEach(() => useRailLibrary.setState(useRailLibrary.getInitialState(), true));
afterEach(() => {
  cleanup();
  localStorage.clear();
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  useChatStore.setState(useChatStore.getInitialState(), true);
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  useShortcutDestinationGuideStore.setState(useShortcutDestinationGuideStore.getInitialState(), true);
});

const resize = { width: 300, minWidth: 240, maxWidth: 600, isDragging: false, onPointerDown() {}, setWidth() {} };
const current = () => screen.queryByRole("button", { current: "page" })?.getAttribute("aria-label") ?? null;

test.each([
  ["/workspace/chat", "New chat"],
  ["/workspace/chat/main", "New chat"],
  ["/workspace/chat/main?conversationId=c", null],
  ["/workspace/chats", null],
])("at %s the current place is %s", async (address, place) => {
  await renderInRouter(<LeftRail resize={resize} />, address);
  expect(current()).toBe(place);
});

test("the rail stays closed over a restart", async () => {
  await renderInRouter(<LeftRail resize={resize} />);
  fireEvent.click(screen.getByRole("button", { name: "Hide sidebar" }));
  cleanup();
  useWorkspaceStore.setState({ railExpanded: true });
  await renderInRouter(<LeftRail resize={resize} />);
  expect([screen.queryByRole("separator"), screen.getByRole("button", { name: "Show sidebar" })]).toEqual([
    null,
    expect.anything(),
  ]);
});

test("the task center opens from elsewhere also while the rail is closed", async () => {
  await useRest.load();
  await renderInRouter(<LeftRail resize={resize} />);
  fireEvent.click(screen.getByRole("button", { name: "Hide sidebar" }));
  const { openTaskCenterModal, closeTaskCenterModal } = useTaskCenterStore.getState();
  act(() => openTaskCenterModal());
  expect(screen.getByRole("dialog", { name: "Transfers" })).toBeTruthy();
  act(closeTaskCenterModal);
});

function RailWithKeys() {
  useRows();
  return <LeftRail resize={resize} />;
}

test("Tab passes a list of conversations in one step, and the arrow keys go through it", async () => {
  const conversations = ["a", "b", "c"].map((id) => ({
    id,
    agentId: "main",
    title: id,
    lastMessage: "",
    updatedAt: 1,
  }));
  useChatStore.setState({ conversationsByAgent: { main: conversations } });
  useConnectionStore.setState({ phase: "connected" });
  await renderInRouter(<RailWithKeys />, "/workspace/chat/main?conversationId=b");
  // What another test had selected would move with the arrow keys.
  getSelection()?.removeAllRanges();
  const visited: (string | null | undefined)[] = [];
  const press = async (keys: string) => {
    await userEvent.keyboard(keys);
    visited.push(document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent);
  };
  screen.getByRole("button", { name: "b" }).focus();
  await press("{ArrowDown}");
  await press("{ArrowRight}");
  await press("{ArrowLeft}");
  await press("{Shift>}{Tab}{/Shift}");
  await press("{Shift>}{Tab}{/Shift}");
  expect(visited).toEqual(["c", "More actions for c", "c", "More actions for b", "b"]);
  await press("{Shift>}{Tab}{/Shift}");
  expect(["a", "More actions for a"]).not.toContain(visited.at(-1));

  fireEvent.contextMenu(screen.getByRole("button", { name: "b" }));
  await userEvent.click(await screen.findByRole("menuitem", { name: "Rename" }));
  // Here it chooses the word that an input method offers.
  await press("{ArrowDown}");
  expect(visited.at(-1)).toBe("Rename");
});

test("guides belong to the device, and wait for the rail", async () => {
  const told: unknown[] = [];
  useShortcutDestinationGuideStore.setState({
    setGuideDeviceSn: (sn) => told.push(sn),
    setGuideHostAvailable: (available) => told.push(available),
  });
  await renderInRouter(<LeftRail resize={resize} />);
  act(() => useConnectionStore.setState({ result: connectionTo("A") }));
  cleanup();
  expect(told).toEqual([null, true, false, "A", true, false]);
});

test.each([
  ["/workspace/apps/my%20app/settings", "my app"],
  ["/workspace/apps/%zz", undefined],
  ["/workspace/apps", undefined],
  ["/workspace/chat", undefined],
])("the app shown at %s", (path, app) => expect(shownAppOf(path)).toBe(app));

test("the group of further places opens for the one that is open, until the user decides", () => {
  const items = (active: boolean): MoreItem[] => [{ key: "a", icon: null, label: "Photos", active, onSelect() {} }];
  const group = (list: MoreItem[]) => <RailMoreNav expanded items={list} prepareLayoutAnimation={() => {}} />;
  const { rerender, container } = render(group([]));
  expect(container.textContent).toBe("");
  const isOpen = () => screen.queryByRole("button", { name: "Photos" }) !== null;
  const seen = [items(false), items(true)].map((list) => {
    rerender(group(list));
    return isOpen();
  });
  fireEvent.click(screen.getByRole("button", { name: "Less" }));
  expect([...seen, isOpen()]).toEqual([false, true, false]);
});

test("the mode is reported when it changes, and only then", () => {
  const chosen: string[] = [];
  render(<RailModeTabs mode="agent" onModeChange={(mode) => chosen.push(mode)} />);
  expect(screen.getByRole("group").getAttribute("aria-label")).toBe("Agents / Library");
  for (const name of ["Agents", "Library"]) fireEvent.click(screen.getByRole("button", { name }));
  expect(chosen).toEqual(["context"]);
});

test("whoever presses the place that they are at is led back to its beginning", async () => {
  const Place = () => <p>{`Photos ${useBeginning("photos")}`}</p>;
  const page = (
    <>
      <LeftRail resize={resize} />
      <Place />
    </>
  );
  await renderInRouter(page, "/workspace/photos");
  fireEvent.click(screen.getByRole("button", { name: "Photos" }));
  expect(screen.getByText("Photos 1")).toBeTruthy();
});
