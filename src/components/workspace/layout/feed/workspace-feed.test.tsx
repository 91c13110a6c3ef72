import { act, cleanup, fireEvent, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { toAgentFromLocal, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { DeviceLookupDone } from "../gate/automatic-connection.ts";
import { RailWorkspaceFeed } from "./workspace-feed.tsx";

const HOUR = 3_600_000;
const noon = new Date().setHours(12, 0, 0, 0);

const conversation = (id: string, hoursAgo: number, more: Partial<Conversation> = {}): Conversation => ({
  id,
  agentId: "main",
  title: `About ${id}`,
  lastMessage: "",
  updatedAt: noon - hoursAgo * HOUR,
  supportsPinning: true,
  ...more,
});

const asked: unknown[][] = [];
const answer = (name: string, result = true) => ({
  [name]: (...given: unknown[]) => {
    asked.push([name, ...given]);
    return Promise.resolve(result);
  },
});

beforeEach(() => {
  useConnectionStore.setState({ phase: "connected" });
  useChatStore.setState({
    conversationsByAgent: {
      main: [conversation("old", 900), conversation("new", 1), conversation("kept", 500, { isPinned: true })],
      second: [conversation("new", 2, { agentId: "second", title: "Same id" }), conversation("week", 72)],
    },
    ...answer("renameChatSession"),
    ...answer("setConversationPinned"),
    ...answer("deleteChatSession"),
  });
});

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
  asked.length = 0;
  useChatStore.setState(useChatStore.getInitialState(), true);
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  useTurnStateStore.getState().reset();
});

const row = (title: string) => screen.getByRole("button", { name: new RegExp(`^${title}`) });
const choose = async (title: string, action: string) => {
  fireEvent.contextMenu(row(title));
  await userEvent.click(await screen.findByRole("menuitem", { name: action }));
};

test("lists the conversations of all agents by day, and shows where an agent works, waits for an answer, has failed or was stopped", async () => {
  const failure = { id: "r", role: "agent", content: "", createdAt: "", agentStatus: "error" } as const;
  const { main = [], ...others } = useChatStore.getState().conversationsByAgent;
  useChatStore.setState({
    conversationsByAgent: {
      ...others,
      main: [...main, conversation("cut", 901), conversation("left", 902)].map((one) => ({
        ...one,
        isRead: !["new", "cut"].includes(one.id),
      })),
    },
    messagesByConv: {
      new: [failure],
      old: [failure],
      cut: [{ ...failure, agentStatus: "done", aborted: true }],
      left: [{ id: "u", role: "user", content: "Hello", createdAt: "", userStatus: "failed" }],
    },
  });
  const { applyTurnStart, applyTurnProgress } = useTurnStateStore.getState();
  applyTurnStart({ session_id: "week", turn_id: "t" });
  applyTurnStart({ session_id: "kept", turn_id: "u" });
  applyTurnProgress("kept", "clarify");
  await renderInRouter(<RailWorkspaceFeed />, "/workspace/chat/main?conversationId=old");
  const lists = () =>
    Array.from(document.querySelectorAll("ul"), (list) => [
      list.getAttribute("aria-label"),
      ...within(list)
        .getAllByRole("listitem")
        .map((item) => item.querySelector("button")?.textContent),
    ]);
  await waitFor(() =>
    expect(lists()).toEqual([
      ["Pinned", "About kept, Waiting for your answer"],
      ["Today", "About new, Answer failed", "Same id"],
      ["Past week", "About week, Working"],
      ["Earlier", "About old", "About cut, Stopped", "About left, Not sent"],
    ]),
  );
  expect(screen.getByRole("button", { current: "page" }).textContent).toBe("About old");
});

test("the lists of several agents appear together, and one that doesn't come keeps the others waiting only a moment", async () => {
  useWorkspaceStore.setState({ agents: ["main", "second"].map((id) => toAgentFromLocal({ id, name: id })) });
  const { conversationsByAgent } = useChatStore.getState();
  const come = (...ids: string[]) =>
    act(() =>
      useChatStore.setState({
        conversationsByAgent: Object.fromEntries(ids.map((id) => [id, conversationsByAgent[id] ?? []])),
        sessionsFetchedAtByAgent: Object.fromEntries(ids.map((id) => [id, Date.now()])),
      }),
    );
  // A notice is an item of a list, too, and may come from what has run before.
  const rows = () => document.querySelectorAll("[data-conversation]").length;
  // On a busy computer a moment can be over before anybody has looked.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  come("main");
  await renderInRouter(<RailWorkspaceFeed />);
  screen.getByRole("status", { name: "Loading your chats" });
  expect(rows()).toBe(0);
  come("main", "second");
  expect(rows()).toBe(5);

  // Another device.
  come();
  come("main");
  expect(rows()).toBe(0);
  act(() => void vi.advanceTimersByTime(1000));
  expect(rows()).toBe(3);
});

test("without chats, a device that answers and doesn't let the page in says why, and another try keeps its button", async () => {
  useChatStore.setState({ conversationsByAgent: {} });
  useConnectionStore.setState({ phase: "discovering", targetSn: "HALL-1" });
  await renderInRouter(
    <DeviceLookupDone value>
      <RailWorkspaceFeed />
    </DeviceLookupDone>,
  );
  screen.getByRole("status", { name: "Loading your chats" });
  act(() => useConnectionStore.setState({ phase: "failed", phaseDetail: "The device is starting." }));
  await screen.findByText(/once your device is connected/);
  const route = { kind: "lan", baseUrl: "http://10.0.0.2:9090", transferBaseUrl: "http://10.0.0.2:9090" } as const;
  act(() => useConnectionStore.setState({ routesBySn: { "HALL-1": route } }));
  await screen.findByText("The device is starting.");
  act(() => useConnectionStore.setState({ phase: "connected" }));
  const { promise: fetched } = Promise.withResolvers<boolean>();
  useWorkspaceStore.setState({
    fetchAgents: () => {
      useWorkspaceStore.setState({ loadingAgents: true });
      return fetched;
    },
  });
  const again = await screen.findByRole("button", { name: "Try again" });
  await userEvent.click(again);
  expect([again.isConnected, again.getAttribute("aria-busy")]).toEqual([true, "true"]);
});

test("opening one keeps the rest of the address, and waits for no upload", async () => {
  const router = await renderInRouter(<RailWorkspaceFeed />, "/workspace/files?settings=account&prompt=x");
  useChatStore.setState({ pendingAttachments: [{ type: "file", name: "a.pdf", uploadStatus: "uploading" }] });
  await userEvent.click(row("Same id"));
  const { activeConversationId, loadingHistory, lastConversationIdByAgent } = useChatStore.getState();
  expect([
    router.state.location.href,
    useWorkspaceStore.getState().currentAgentId,
    { activeConversationId, loadingHistory, lastConversationIdByAgent },
  ]).toEqual([
    "/workspace/chat/second?settings=account&conversationId=new",
    "second",
    { activeConversationId: "new", loadingHistory: true, lastConversationIdByAgent: { second: "new" } },
  ]);
  // It couldn't be loaded, and nobody loads it once more because it is clicked again.
  useChatStore.setState({ loadingHistory: false });
  await userEvent.click(row("Same id"));
  expect(useChatStore.getState().loadingHistory).toBe(false);
});

test("renames and pins", async () => {
  await renderInRouter(<RailWorkspaceFeed />);
  await choose("About old", "Rename");
  await userEvent.clear(screen.getByRole("textbox", { name: "Rename" }));
  await userEvent.type(screen.getByRole("textbox", { name: "Rename" }), "Taxes{Enter}");
  await choose("About old", "Rename");
  await userEvent.type(screen.getByRole("textbox", { name: "Rename" }), "No{Escape}");
  await choose("About kept", "Unpin");
  expect(asked).toEqual([
    ["renameChatSession", "main", "old", "Taxes"],
    ["setConversationPinned", "main", "kept", false],
  ]);
});

test("a title that the device hasn't taken is there for another try", async () => {
  useChatStore.setState(answer("renameChatSession", false));
  await renderInRouter(<RailWorkspaceFeed />);
  const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Rename" });
  await choose("About old", "Rename");
  await userEvent.clear(field());
  await userEvent.type(field(), "Taxes{Enter}");
  await choose("About old", "Rename");
  expect(field().value).toBe("Taxes");
  await userEvent.keyboard("{Escape}");
  await choose("About old", "Rename");
  expect(field().value).toBe("About old");
});

test("a title that is being written comes along when an answer moves its conversation up", async () => {
  await renderInRouter(<RailWorkspaceFeed />);
  await choose("About old", "Rename");
  await userEvent.keyboard("Hou");
  act(() => useChatStore.setState({ conversationsByAgent: { main: [conversation("old", 0)] } }));
  await userEvent.keyboard("se{Enter}");
  expect(asked).toEqual([["renameChatSession", "main", "old", "House"]]);
});

test("a title whose field is scrolled far away is kept, and its field doesn't come back", async () => {
  const main = Array.from({ length: 60 }, (_, place) => conversation(`c${place}`, 1000 + place));
  useChatStore.setState({ conversationsByAgent: { main } });
  await renderInRouter(
    <div data-conversation-list-scroll="" data-testid="region">
      <RailWorkspaceFeed />
    </div>,
    "/workspace/chat/main",
  );
  const region = screen.getByTestId("region");
  const scrollTo = (top: number) => {
    screen.getByRole("list", { name: "Earlier" }).getBoundingClientRect = () => new DOMRect(0, -top, 200, 2040);
    fireEvent.scroll(region);
  };
  await choose("About c1$", "Rename");
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "Trip" } });
  scrollTo(1500);
  await waitFor(() => expect(asked).toEqual([["renameChatSession", "main", "c1", "Trip"]]));
  scrollTo(0);
  await waitFor(() => expect(row("About c1$")).toBeTruthy());
  expect(screen.queryByRole("textbox")).toBeNull();
});

test("who works with the keys stays in the list", async () => {
  const remove = (agentId: string, id: string) => {
    const left = useChatStore.getState().conversationsByAgent;
    useChatStore.setState({
      conversationsByAgent: { ...left, [agentId]: left[agentId]!.filter((conversation) => conversation.id !== id) },
    });
    return Promise.resolve(true);
  };
  // The list shows a pin at once, however long the device takes.
  const pin = (agentId: string, id: string) => remove(agentId, id).then(() => new Promise<never>(() => {}));
  useChatStore.setState({ setConversationPinned: pin, deleteChatSession: remove });
  await renderInRouter(<RailWorkspaceFeed />);
  const focused = () => document.activeElement?.textContent;
  const chooseByKey = async (title: string, action: string) => {
    row(title).focus();
    fireEvent.contextMenu(row(title), { button: 0 });
    (await screen.findByRole("menuitem", { name: action })).focus();
    await userEvent.keyboard("{Enter}");
  };
  await chooseByKey("About week", "Rename");
  await userEvent.keyboard("{Escape}");
  expect(focused()).toBe("About week");
  await chooseByKey("About new", "Pin");
  await waitFor(() => expect(focused()).toBe("Same id"));
  await chooseByKey("About old", "Delete chat");
  await userEvent.click(await screen.findByRole("button", { name: "Delete chat" }));
  await waitFor(() => expect(focused()).toBe("About week"));
});

test("the focus follows the only conversation to the pinned ones", async () => {
  const only = (isPinned: boolean) => ({ conversationsByAgent: { main: [conversation("only", 1, { isPinned })] } });
  const setConversationPinned = async (_agentId: string, _id: string, isPinned: boolean) => {
    useChatStore.setState(only(isPinned));
    return true;
  };
  useChatStore.setState({ ...only(false), setConversationPinned });
  await renderInRouter(<RailWorkspaceFeed />);
  row("About only").focus();
  await choose("About only", "Pin");
  await screen.findByText("Pinned");
  await waitFor(() => expect(document.activeElement).toBe(row("About only")));
});

test("a menu stays beside its row while the device is away, and gives the focus back to it", async () => {
  await renderInRouter(<RailWorkspaceFeed />);
  const actions = () =>
    within(row("About old").closest("li")!).queryByRole("button", { name: "More actions for About old" });
  await userEvent.click(actions()!);
  await screen.findByRole("menuitem", { name: "Rename" });
  act(() => useConnectionStore.setState({ phase: "reconnecting" }));
  expect(actions()?.isConnected).toBe(true);
  await userEvent.keyboard("{Escape}");
  await waitFor(() => expect([actions(), document.activeElement]).toEqual([null, row("About old")]));
});

test("a conversation gets a window by its menu and by being dragged out, unless Escape ends that", async () => {
  await renderInRouter(<RailWorkspaceFeed />);
  fireEvent.contextMenu(row("About old"));
  await screen.findByRole("menuitem", { name: "Rename" });
  expect(screen.queryByRole("menuitem", { name: "Open in new window" })).toBeNull();
  await userEvent.keyboard("{Escape}");

  globalThis.desktop = { window: { role: "main", ...answer("openDetachedChat") } };
  useConnectionStore.setState({ targetSn: "A1" });
  await choose("About old", "Open in new window");
  const chat = { agentId: "main", conversationId: "old", title: "About old", deviceSn: "A1" };
  expect(asked).toEqual([["openDetachedChat", chat]]);

  cleanup();
  await renderInRouter(<RailWorkspaceFeed />);
  fireEvent.dragEnd(row("About old"));
  fireEvent.keyUp(document.body, { key: "Escape" });
  fireEvent.dragEnd(row("About new"));
  await waitFor(() => expect(asked).toHaveLength(2));
  expect(asked[1]).toMatchObject(["openDetachedChat", { conversationId: "new" }]);
});

test("deletes only after a yes, and leaves the page only when it showed that conversation", async () => {
  const router = await renderInRouter(<RailWorkspaceFeed />, "/workspace/chat/main?conversationId=new&settings=im");
  const length = () => router.history.length;
  const before = length();
  const remove = async (title: string, reply: string) => {
    await choose(title, "Delete chat");
    const dialog = await screen.findByRole("alertdialog");
    await userEvent.click(within(dialog).getByRole("button", { name: reply }));
    await act(async () => {});
    return router.state.location.href;
  };
  const shown = "/workspace/chat/main?conversationId=new&settings=im";
  expect(await remove("About new", "Keep it")).toBe(shown);
  expect(await remove("About old", "Delete chat")).toBe(shown);
  useChatStore.setState(answer("deleteChatSession", false));
  expect(await remove("About new", "Delete chat")).toBe(shown);
  useChatStore.setState(answer("deleteChatSession"));
  expect(await remove("About new", "Delete chat")).toBe("/workspace/chat?settings=im");
  expect([asked.map(([, , id]) => id), length()]).toEqual([["old", "new", "new"], before]);

  // A device may take its time, and may keep the conversation after all.
  const { promise, resolve } = Promise.withResolvers<boolean>();
  useChatStore.setState({ deleteChatSession: () => promise });
  await remove("About old", "Delete chat");
  const busy = () => document.querySelector("[aria-busy]")?.textContent;
  expect(busy()).toBe("About old");
  await act(async () => resolve(false));
  expect(busy()).toBeUndefined();

  await act(async () => router.history.replace(shown));
  useChatStore.setState({
    async deleteChatSession(_agentId, id) {
      useChatStore.setState({ locallyDeletedSessionIds: [id] });
      // As the chat does, which never shows what is gone.
      router.history.replace("/workspace/chat/main?conversationId=old");
      await router.load();
      return true;
    },
  });
  expect(await remove("About new", "Delete chat")).toBe("/workspace/chat");
});

test("only a pointer that moves asks what a conversation is about, not one that the list moves under", async () => {
  await renderInRouter(<RailWorkspaceFeed />);
  const mouse = { pointerType: "mouse" };
  const preview = () => document.querySelector("[data-side=right]");
  fireEvent.pointerMove(row("About week"), mouse);
  await waitFor(() => expect(preview()?.textContent).toContain("About week"));
  fireEvent.pointerLeave(row("About week"), mouse);
  fireEvent.pointerEnter(row("About new"), mouse);
  await waitFor(() => expect(preview()).toBeNull());
});
