import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import { MarkdownContent } from "#src/components/workspace/chat-content/markdown/markdown-content.tsx";
import "#src/styles.css";

const root = createRoot(document.getElementById("root")!);
const preview = { openFilePreview: () => {} };
const softReveal = { scope: "reply", active: true };

/** As the chat draws a reply that streams: with colours in code, links to files and words that fade in. */
Object.assign(globalThis, {
  draw: (text: string) =>
    flushSync(() =>
      root.render(
        <FilePreviewProvider value={preview}>
          <MarkdownContent content={text} typography="chat" streaming agentId="main" softReveal={softReveal} />
        </FilePreviewProvider>,
      ),
    ),
});
