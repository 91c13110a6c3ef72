import { laterModule } from "#src/hooks/later-module.ts";
import { PlainText } from "./plain-text.tsx";
import { stayPlain } from "./stay-plain.ts";

export type MarkdownContentProps = {
  content: string;
  typography?: "default" | "chat";
  /** The text is still growing. */
  streaming?: boolean;
  suppressTables?: boolean;
  /** Lines that define links and notes elsewhere in the document of which this is a part. */
  definitions?: string;
  /** The text doesn't come from an agent's reply: it opens no files. */
  untrustedExternalContent?: boolean;
  /** Whose reply it is; relative paths lie in this agent's folder. */
  agentId?: string;
  /** New words fade in. The scope names the text, so that another one begins anew. */
  softReveal?: { scope: string; active: boolean };
};

/** Parser and all, which the first screen does without. */
const useRichText = laterModule(() => import("./rich-text.tsx"), stayPlain);

/** For who knows that text is on its way. Whether it failed is told where the text stands. */
export const prepareRichText = (): void => void useRichText.load().catch(() => {});

/** Markdown as rich text. It is safe for any text: nothing in it runs, and nothing is requested before a click. */
export function MarkdownContent(props: MarkdownContentProps) {
  const RichText = useRichText()?.RichText;
  if (RichText) return <RichText {...props} />;
  return (
    <div className={props.typography === "chat" ? "markdown markdown-chat" : "markdown"}>
      <PlainText text={props.content} isPassing />
    </div>
  );
}
