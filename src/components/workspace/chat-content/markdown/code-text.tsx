import type { RootContent } from "hast";
import { memo, type ReactNode, useMemo } from "react";
import { LongText } from "../long-text.tsx";
import { growingHighlight } from "./highlight-code.ts";
import { onDemand } from "./on-demand.ts";

const highlighter = onDemand(() => import("./highlighter.ts"));
/** Longer code stays plain: colouring it would stop the page for a moment. */
export const MAX_COLOURED_CHARS = 100_000;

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

/** Code in the colours of its language, once they are loaded. */
export function CodeText({ code, language }: { code: string; language: string | undefined }) {
  const isColoured = Boolean(language) && code.length <= MAX_COLOURED_CHARS;
  const highlight = highlighter.useLoaded(isColoured)?.highlight;
  const colour = useMemo(() => growingHighlight(highlight, language ?? ""), [highlight, language]);
  const pieces = isColoured ? colour(code) : [{ text: code, nodes: undefined }];
  return (
    <code className={language && `language-${language}`}>
      {pieces.map(({ text, nodes }, at) =>
        nodes ? <Colours key={at} nodes={nodes} /> : <LongText key={at} text={text} isCode />,
      )}
    </code>
  );
}
