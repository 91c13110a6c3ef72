import { Check, Copy } from "lucide-react";
import { isValidElement, type ReactNode } from "react";
import { useCopied } from "#src/hooks/use-copied.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { CodeText } from "./code-text.tsx";

/** Copies the text and says so for two seconds. */
export function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation("chat");
  const { isCopied, sayCopied } = useCopied();
  const copy = () => {
    void copyTextToClipboard(text);
    sayCopied();
  };
  const Icon = isCopied ? Check : Copy;
  return (
    <button type="button" className="copy-code" aria-label={t(isCopied ? "copied" : "copy")} onClick={copy}>
      <Icon size={14} strokeWidth={1.75} />
    </button>
  );
}

/** The text of what was drawn. */
export function extractText(node: ReactNode): string {
  if (typeof node === "string" || typeof node === "number") return String(node);
  if (Array.isArray(node)) return node.map(extractText).join("");
  if (!isValidElement<{ children?: ReactNode; alt?: string }>(node)) return "";
  // The words of a picture stand in its place.
  return node.props.alt ?? extractText(node.props.children);
}

/** Drawings made of box and block characters, whose lines must touch. */
const isTerminalBlockArt = (text: string): boolean => (text.match(/^.*[\u2500-\u259f]{2}.*$/gm)?.length ?? 0) > 1;

/** Marks that turn text round. A command could stand there in another order than in the terminal that it is copied to. */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g;

export function CodeBlock({ code: given, language }: { code: string; language: string | undefined }) {
  const code = given.replace(TURNS, "");
  return (
    <div className="code-block">
      <div className="code-header" data-preview-find-ignore>
        <span>{language ?? "code"}</span>
        <CopyButton text={code} />
      </div>
      <pre className={isTerminalBlockArt(code) ? "block-art" : undefined}>
        <CodeText code={code} language={language} />
      </pre>
    </div>
  );
}
