import type { Components } from "hast-util-to-jsx-runtime";
import { Check } from "lucide-react";
import { type ComponentProps, useContext } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { agentFilePathOfLink, extractAgentFilePath } from "#src/utils/chat-text/agent-file-link.ts";
import { CodeBlock, extractText } from "./code-block.tsx";
import { InlineFilePathLink, ProducedInlineCode } from "./file-links.tsx";
import { MarkdownLink } from "./links.tsx";
import { Formula } from "./math.tsx";
import { SoftRevealMarkdownSpan } from "./soft-reveal.tsx";
import { AgentContext } from "./surroundings.ts";

/** How the elements of a reply are drawn that are more than their tag. */

/** Blocks for the client, such as cards, never show what is written in them. */
export const isCardFence = (language = ""): boolean => /^morvane-/i.test(language);

function code(allowFilePreview: boolean) {
  return function MarkdownCode({ className = "", children }: ComponentProps<"code">) {
    if (className.includes("math-")) {
      return <Formula source={extractText(children)} display={className.includes("math-display")} />;
    }
    const language = /language-([\w#+-]+)/.exec(className)?.[1];
    if (isCardFence(language)) return null;
    const text = extractText(children);
    if (language || text.includes("\n")) return <CodeBlock code={text.replace(/\n$/, "")} language={language} />;
    return allowFilePreview ? <InlineCode text={text} /> : <code>{children}</code>;
  };
}

function InlineCode({ text }: { text: string }) {
  const path = extractAgentFilePath(text, useContext(AgentContext));
  return (
    <ProducedInlineCode token={text}>
      {path ? <InlineFilePathLink path={path} /> : <code>{text}</code>}
    </ProducedInlineCode>
  );
}

const Emphasis = ({ children }: ComponentProps<"em">) => (
  <em className={/\p{Script=Han}/u.test(extractText(children)) ? "han" : undefined}>{children}</em>
);

function MarkdownInput({ type, checked }: ComponentProps<"input">) {
  const { t } = useTranslation("chat");
  if (type !== "checkbox") return <input type={type} checked={checked} readOnly />;
  return (
    <span
      role="checkbox"
      aria-label={t(checked ? "todoList.done" : "todoList.open")}
      aria-checked={checked === true}
      aria-disabled="true"
      className="task-box"
    >
      {checked && <Check size={12} strokeWidth={2.5} aria-hidden />}
    </span>
  );
}

/** No picture is requested because a reply names it: that would tell others that it was read. */
const ImageText = ({ alt }: ComponentProps<"img">) => alt || null;

function AgentImage({ src, alt }: ComponentProps<"img">) {
  const path = agentFilePathOfLink(typeof src === "string" ? src : "", useContext(AgentContext));
  return path ? <InlineFilePathLink path={path} /> : <ImageText alt={alt} />;
}

/** A wide table scrolls by itself. */
const MarkdownTable = ({ children }: ComponentProps<"table">) => (
  <div dir="auto" className="table-scroll scroll-sideways">
    <table>{children}</table>
  </div>
);
const hiddenMarkdownTable = () => null;

function createMarkdownComponents(allowFilePreview: boolean): Partial<Components> {
  return {
    a: MarkdownLink,
    blockquote: ({ children }) => <blockquote dir="auto">{children}</blockquote>,
    code: code(allowFilePreview),
    em: Emphasis,
    img: allowFilePreview ? AgentImage : ImageText,
    input: MarkdownInput,
    pre: ({ children }) => children,
    span: SoftRevealMarkdownSpan,
    table: MarkdownTable,
  };
}

const trusted = createMarkdownComponents(true);
const untrusted = createMarkdownComponents(false);
export type MarkdownComponents = Partial<Components>;
export const markdownVariants = {
  trusted,
  untrusted,
  trustedWithoutTables: { ...trusted, table: hiddenMarkdownTable },
  untrustedWithoutTables: { ...untrusted, table: hiddenMarkdownTable },
};
