import type { RootContent } from "hast";
import { Check, Copy } from "lucide-react";
import { isValidElement, memo, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { growingHighlight } from "./highlight-code.ts";
import { onDemand } from "./on-demand.ts";

const highlighter = onDemand(() => import("./highlighter.ts"));
const COPIED_MS = 2000;
/** Longer code stays plain: colouring it would stop the page for a moment. */
const MAX_COLOURED_CHARS = 100_000;

/** Copies the text and says so for two seconds. */
export function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation("chat");
  const [copied, setCopied] = useState(false);
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>());
  useEffect(() => {
    const running = timers.current;
    return () => running.forEach(clearTimeout);
  }, []);
  const copy = () => {
    void copyTextToClipboard(text);
    setCopied(true);
    timers.current.add(setTimeout(() => setCopied(false), COPIED_MS));
  };
  const Icon = copied ? Check : Copy;
  return (
    <button type="button" className="copy-code" aria-label={t(copied ? "copied" : "copy")} onClick={copy}>
      <Icon size={14} strokeWidth={1.75} />
    </button>
  );
}

/** The text of what was drawn. */
export function extractText(node: ReactNode): string {
  if (typeof node === "string" || typeof node === "number") return String(node);
  if (Array.isArray(node)) return node.map(extractText).join("");
  return isValidElement<{ children?: ReactNode }>(node) ? extractText(node.props.children) : "";
}

/** Drawings made of box and block characters, whose lines must touch. */
const isTerminalBlockArt = (text: string): boolean => (text.match(/^.*[\u2500-\u259f]{2}.*$/gm)?.length ?? 0) > 1;

const draw = (nodes: RootContent[]): ReactNode[] =>
  nodes.map((node, at) => {
    if (node.type !== "element") return "value" in node ? node.value : undefined;
    const names = node.properties["className"];
    return (
      <span key={at} className={Array.isArray(names) ? names.join(" ") : undefined}>
        {draw(node.children)}
      </span>
    );
  });
const Colours = memo(({ nodes }: { nodes: RootContent[] }) => draw(nodes));

export function CodeBlock({ code, language }: { code: string; language: string | undefined }) {
  const isColoured = Boolean(language) && code.length <= MAX_COLOURED_CHARS;
  const highlight = highlighter.useLoaded(isColoured)?.highlight;
  const colour = useMemo(() => growingHighlight(highlight, language ?? ""), [highlight, language]);
  const pieces = isColoured ? colour(code) : [{ text: code, nodes: undefined }];
  return (
    <div className="code-block">
      <div className="code-header" data-preview-find-ignore>
        <span>{language ?? "code"}</span>
        <CopyButton text={code} />
      </div>
      <pre className={isTerminalBlockArt(code) ? "block-art" : undefined}>
        <code className={language && `language-${language}`}>
          {pieces.map(({ text, nodes }, at) => (nodes ? <Colours key={at} nodes={nodes} /> : text))}
        </code>
      </pre>
    </div>
  );
}
