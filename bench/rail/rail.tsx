import { createMemoryHistory, createRootRoute, createRouter, RouterProvider } from "@tanstack/react-router";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { RailWorkspaceFeed } from "#src/components/workspace/layout/feed/workspace-feed.tsx";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import "#src/styles.css";

const region = { "data-conversation-list-scroll": "", style: { width: 300, height: 600, overflowY: "auto" } } as const;
const Rail = () => (
  <KitProvider>
    <div {...region}>
      <RailWorkspaceFeed />
    </div>
  </KitProvider>
);

useConnectionStore.setState({ phase: "connected" });
const router = createRouter({ routeTree: createRootRoute({ component: Rail }), history: createMemoryHistory() });
await router.load();
createRoot(document.getElementById("root")!).render(<RouterProvider router={router as never} />);

const begun = Date.now();
const conversations = (count: number) =>
  Array.from({ length: count }, (_, n) => ({
    id: `c${n}`,
    agentId: "main",
    title: `Conversation ${n}`,
    lastMessage: "",
    isPinned: n < 3,
    updatedAt: begun - n * 3_600_000,
  }));

const laidOut = () => document.body.getBoundingClientRect();

/** Milliseconds from the moment that the list is there until all that can be seen of it is laid out. */
Object.assign(globalThis, {
  openRail(count: number): number {
    const main = conversations(count);
    flushSync(() => useChatStore.setState({ conversationsByAgent: {} }));
    laidOut();
    const start = performance.now();
    flushSync(() => useChatStore.setState({ conversationsByAgent: { main } }));
    laidOut();
    return performance.now() - start;
  },
});
