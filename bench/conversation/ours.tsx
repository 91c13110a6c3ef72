import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { ChatHistory } from "#src/components/workspace/chat/panel/history-scroll/chat-history.tsx";
import { messages, row } from "./messages.tsx";
import { serveList } from "./page.ts";

serveList(() => (
  <KitProvider deviceOnline>
    <ChatHistory
      scope={undefined}
      messages={messages}
      renderMessage={row}
      loadOlder={undefined}
      loadNewer={undefined}
    />
  </KitProvider>
));
