import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import {
  MarkdownContent,
  type MarkdownContentProps,
} from "#src/components/workspace/chat-content/markdown/markdown-content.tsx";
import "#src/styles.css";

/** The page that the browser tests of reply text steer. */
export type ReplyPage = {
  /** Draws at once, laid out when it returns. */
  draw: (props: MarkdownContentProps) => void;
  /** What a click on a file asked for. */
  opened: string[];
};

const root = createRoot(document.getElementById("root")!);
const opened: string[] = [];
const preview = { openFilePreview: (path: string) => void opened.push(path) };

const page: ReplyPage = {
  opened,
  draw: (props) => {
    flushSync(() =>
      root.render(
        <FilePreviewProvider value={preview}>
          <main style={{ maxWidth: 720, margin: "24px auto", padding: "0 16px" }}>
            <MarkdownContent {...props} />
          </main>
        </FilePreviewProvider>,
      ),
    );
    document.body.getBoundingClientRect();
  },
};
Object.assign(globalThis, { replyPage: page });
document.body.classList.add("bg-surface");
