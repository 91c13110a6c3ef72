import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import {
  MarkdownContent,
  type MarkdownContentProps,
} from "#src/components/workspace/chat-content/markdown/markdown-content.tsx";
import "#src/styles.css";

/** The page that the browser tests of reply text steer. */
export type ReplyPage = {
  /** Draws at once, laid out when it returns. */
  draw: (props: MarkdownContentProps) => void;
  /** A card that can be closed, in the place of the text. */
  drawCard: () => void;
  /** What a click on a file asked for, or "closed". */
  opened: string[];
};

const root = createRoot(document.getElementById("root")!);
const opened: string[] = [];
const preview = { openFilePreview: (path: string) => void opened.push(path) };

function show(content: ReactNode): void {
  flushSync(() =>
    root.render(
      <FilePreviewProvider value={preview}>
        <main style={{ maxWidth: 720, margin: "24px auto", padding: "0 16px" }}>{content}</main>
      </FilePreviewProvider>,
    ),
  );
  document.body.getBoundingClientRect();
}

const page: ReplyPage = {
  opened,
  draw: (props) => show(<MarkdownContent {...props} />),
  drawCard: () =>
    show(
      <ChatCard title="Card" dismissAction={{ label: "Close", onClick: () => void opened.push("closed") }}>
        <p>{"One line,\n  and another."}</p>
        <p>אחת (PDF)?</p>
      </ChatCard>,
    ),
};
Object.assign(globalThis, { replyPage: page });
document.body.classList.add("bg-surface");
