import { cleanup, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { hiddenAgents } from "#src/stores/workspace/hidden-agents.ts";
import { toAgentFromLocal, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { useRows } from "../handoffs/use-rows.ts";
import { RailSearch } from "./rail-search.tsx";

function Rail() {
  const isSearching = useConversationSearchStore(({ open }) => open);
  useRows();
  if (isSearching)
    return (
      <aside>
        <RailSearch />
      </aside>
    );
  return (
    <nav>
      <button type="button" aria-current="page">
        The chat on show
      </button>
    </nav>
  );
}

test("a device that can't search isn't asked to try again", async () => {
  const { device } = await connectedPage();
  onTestFinished(() => {
    cleanup();
    useConversationSearchStore.getState().hide();
  });
  device.fail("GET /api/v1/chat/search", { status: 404 });
  useConversationSearchStore.getState().show();
  await renderInRouter(<Rail />);
  await userEvent.paste("longtails");
  await screen.findByText("Your device can’t do this yet.");
  expect(screen.queryByRole("button", { name: "Try again" })).toBeNull();
});

test("finds words in conversations that the rail never loaded, and opens them at the message", async () => {
  await connectedPage();
  onTestFinished(() => {
    cleanup();
    useConversationSearchStore.getState().hide();
    // A chat that was opened waits for its messages, which nobody loads here.
    useChatStore.setState(useChatStore.getInitialState(), true);
  });
  useConversationSearchStore.getState().show();
  const router = await renderInRouter(<Rail />);
  // A whole page that was copied.
  await userEvent.paste("会".repeat(20_000));
  await screen.findByText(/^No chat/);
  await userEvent.clear(screen.getByRole("textbox"));
  // Nobody waits for the result before the last key.
  await userEvent.keyboard("longtails{Enter}");
  // Rows for the first letters may show before the device has the whole word.
  await waitFor(() => {
    const rows = screen.getAllByRole("listitem");
    expect(rows.map((row) => row.querySelector("mark")?.textContent)).toEqual(["Longtails"]);
  });
  expect(screen.getByText("Chats found: 1").role).toBe("status");
  const opened = /^\/workspace\/chat\/[^/?]+\?conversationId=.+&anchorMessageId=\d+$/;
  await waitFor(() => expect(router.state.location.href).toMatch(opened));
  // Whoever has read on meanwhile wants to get back to it.
  const { loadAroundMessage } = useChatStore.getState();
  const gone: string[] = [];
  useChatStore.setState({ loadAroundMessage: async (...to) => gone.push(to.join(" ")) > 0 });
  await userEvent.keyboard("{ArrowDown}{Enter}");
  await waitFor(() => expect(gone).toHaveLength(1));
  useChatStore.setState({ loadAroundMessage });
  await userEvent.keyboard("{Escape}");
  expect(useConversationSearchStore.getState()).toMatchObject({ open: false, query: "" });
  await waitFor(() => expect(document.activeElement?.textContent).toBe("The chat on show"));
});

test("a chat of an app's own agent opens the app, and isn't found where nobody knows which one that is", async () => {
  const sessions = ["main", "app-notes", "app-pantry", "new"].map((agent) => ({
    session_id: `morvane:A:${agent}:1`,
    title: agent,
    snippet: "",
    updated_at: 1,
  }));
  const searchSessions = async () => ({ agents: [], sessions, skipped: [] });
  const agents = ["main", "new"].map((id) => toAgentFromLocal({ id, name: id }));
  const fetchAgents = async () => {
    useWorkspaceStore.setState({ agents });
    return true;
  };
  useConnectionStore.setState({ result: connectionTo("A", { deviceSn: "A", searchSessions }) });
  useWorkspaceStore.setState({ agents: agents.slice(0, 1), fetchAgents });
  hiddenAgents.set("app-notes", "notes");
  useConversationSearchStore.getState().show();
  onTestFinished(() => {
    cleanup();
    hiddenAgents.clear();
    useConversationSearchStore.getState().hide();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
    useChatStore.setState(useChatStore.getInitialState(), true);
  });
  const router = await renderInRouter(<Rail />);
  await userEvent.type(screen.getByRole("textbox"), "milk");
  const found = () => screen.getAllByRole("listitem").map((row) => row.querySelector("[dir=auto]")?.textContent);
  await waitFor(() => expect(found()).toEqual(["main", "app-notes", "new"]));
  await userEvent.click(screen.getByRole("button", { name: /^app-notes/ }));
  await waitFor(() => expect(router.state.location.pathname).toBe("/workspace/apps/notes"));
});
