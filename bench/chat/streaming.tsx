import { createRoot } from "react-dom/client";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { ConversationView } from "#src/components/workspace/chat/panel/conversation-view.tsx";
import { useConversationHistory } from "#src/components/workspace/chat/panel/use-conversation-history.ts";
import "#src/stores/chat/all-flows.ts";
import { startCrashReporting } from "#src/services/crash-reporting/index.ts";
import { startMainWindowMetrics } from "#src/services/performance-metrics/main-window.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import "#src/styles.css";

const SESSION = "morvane:u1:main:long";
const MESSAGES = 10_000;
const EVERY_MS = 5;

const message = (at: number): Message => ({
  id: `m${at}`,
  role: at % 2 ? "agent" : "user",
  content: `Message ${at}, with some words in it that fill a line or two of the conversation.`,
  createdAt: "",
  turnId: `t${at >> 1}`,
  ...(at % 2 && { agentStatus: "done" }),
});
useChatStore.setState({
  activeConversationId: SESSION,
  messagesByConv: { [SESSION]: Array.from({ length: MESSAGES }, (_, at) => message(at)) },
});

function Page() {
  const history = useConversationHistory("main", SESSION);
  return (
    <main style={{ display: "flex", flexDirection: "column", height: "100vh" }}>
      <ConversationView agentId="main" conversationId={SESSION} history={history} />
    </main>
  );
}

if (Reflect.get(globalThis, "isReported") === true) {
  startCrashReporting();
  startMainWindowMetrics();
}

let fanout_seq = 0;
const tell = (type: "text.delta" | "turn.end", turn_id: string, data: Record<string, unknown>) =>
  chatFlows.applyChatEvent({ type, turn_id, fanout_seq: fanout_seq++, data }, { sessionId: SESSION, by: "server" });
const say = (turnId: string, text: string) => tell("text.delta", turnId, { item_id: "i1", index: 0, text });

Object.assign(globalThis, {
  /** Streams an answer at 200 pieces a second, and answers how often the store was written. */
  async stream(turnId: string, seconds: number): Promise<number> {
    let writes = 0;
    say(turnId, "It begins. ");
    await new Promise((resolve) => setTimeout(resolve, 200));
    const end = useChatStore.subscribe(() => {
      writes += 1;
    });
    const begun = performance.now();
    for (let piece = 0; piece < (seconds * 1000) / EVERY_MS;) {
      await new Promise((resolve) => setTimeout(resolve, EVERY_MS));
      for (const due = (performance.now() - begun) / EVERY_MS; piece < due; piece++)
        say(turnId, piece % 40 ? "word " : "end.\n\n");
    }
    end();
    tell("turn.end", turnId, {});
    return writes;
  },
});
createRoot(document.getElementById("root")!).render(
  <KitProvider deviceOnline>
    <Page />
  </KitProvider>,
);
