import type { Element, Root, RootContent } from "hast";
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import { isLongText, LongText } from "../long-text.tsx";
import {
  nextText,
  type RevealFragment,
  type SoftRevealState,
  withoutFinished,
  withPause,
} from "./soft-reveal-state.ts";

/** Elements that hold running text, and what stands around them. */
const PROSE_TAGS = new Set(
  "p h1 h2 h3 h4 h5 h6 ul ol li blockquote table thead tbody tr th td a strong em del sub sup div".split(" "),
);

/** What the tree is made of, but for the texts: appended words leave it as it is. */
export function structureOf(node: Root | RootContent): unknown {
  const start = "position" in node ? (node.position?.start.offset ?? null) : null;
  if (node.type === "root") return node.children.map(structureOf);
  if (node.type === "element") return [node.tagName, node.properties, start, node.children.map(structureOf)];
  return [node.type, start];
}

export type RevealOptions = { scope: string; active: boolean };

/** Wraps every running text of the tree, so that new words at its end can fade in. */
export function softRevealPlugin(options?: RevealOptions): (tree: Root) => void {
  return (tree) => {
    const structure = JSON.stringify(structureOf(tree));
    let tail: Element | undefined;
    const wrap = (parent: Root | Element, path: string) => {
      for (const [at, child] of parent.children.entries()) {
        const leaf = `${path}/${at}`;
        if (child.type === "element" && PROSE_TAGS.has(child.tagName)) wrap(child, leaf);
        if (child.type !== "text" || parent.type === "root" || !child.value.trim()) continue;
        tail = {
          type: "element",
          tagName: "span",
          properties: {
            dataSoftRevealStructure: structure,
            dataSoftRevealLeaf: leaf,
            dataSoftRevealTail: false,
            ...(options && { dataSoftRevealScope: options.scope, dataSoftRevealEnabled: options.active }),
          },
          children: [child],
        };
        parent.children[at] = tail;
      }
    };
    wrap(tree, "");
    if (tail) tail.properties["dataSoftRevealTail"] = true;
  };
}

type Marks = {
  "data-soft-reveal-structure"?: string;
  "data-soft-reveal-leaf"?: string;
  "data-soft-reveal-scope"?: string;
  "data-soft-reveal-tail"?: boolean;
  "data-soft-reveal-enabled"?: boolean;
};

export function SoftRevealMarkdownSpan(props: ComponentProps<"span"> & Marks) {
  const { "data-soft-reveal-leaf": leaf, "data-soft-reveal-scope": scope, children } = props;
  if (typeof leaf !== "string" || typeof scope !== "string" || typeof children !== "string") return <span {...props} />;
  return (
    <SoftRevealText
      text={children}
      scope={JSON.stringify([scope, leaf])}
      structure={props["data-soft-reveal-structure"] ?? ""}
      active={props["data-soft-reveal-enabled"] === true && props["data-soft-reveal-tail"] === true}
    />
  );
}

/** Whether the user works inside the element: text that they select or stand in isn't put together anew. */
export function protectsText(root: HTMLElement): boolean {
  const focused = document.activeElement;
  if (focused && focused !== document.body && (root.contains(focused) || focused.contains(root))) return true;
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return false;
  return Array.from({ length: selection.rangeCount }, (_, at) => selection.getRangeAt(at)).some((range) =>
    range.intersectsNode(root),
  );
}

/** The newest words, and those before them. What came earlier stands. A paler colour is drawn faster than opacity. */
const FADE = [35, 60, 80, 93].map((part) => ({ color: `color-mix(in srgb, currentcolor ${part}%, transparent)` }));
/** Longer than the pause between two writes of streamed words, which is longer when many come. */
const stepAfter = ({ text }: RevealFragment): number => (text.length > 40 ? 120 : 65);
/** Each time that fragments become one text again, it is laid out anew. */
const FOLDED_AT_ONCE = 8;
/** Characters in one write. Nobody reads along with text that comes faster, so from then on it stands at once. */
const FLOOD = 60;

type SoftRevealTextProps = { text: string; scope: string; structure: string; active: boolean; className?: string };

/** A text whose new words fade in while it is active. */
export const SoftRevealText = (props: SoftRevealTextProps) =>
  isLongText(props.text) ? (
    <span className={props.className}>
      <LongText text={props.text} />
    </span>
  ) : (
    <FadingText {...props} />
  );

/**
 * The words go one step on whenever others come, and by a timer when none do: an animation for each of them would have
 * the browser draw twice as often.
 */
function FadingText({ text, scope, structure, active, className }: SoftRevealTextProps) {
  const isCalm = active && prefersReducedMotion();
  const [floodedScope, setFloodedScope] = useState(active && text.length > FLOOD ? scope : undefined);
  let isFlooded = floodedScope === scope;
  const advance = (state?: SoftRevealState) =>
    nextText(state, text, scope, structure, active && !isCalm && !isFlooded, isCalm);
  const [state, setState] = useState(() => advance());
  if (!isFlooded && active && state.scope === scope && text.length - state.text.length > FLOOD) {
    isFlooded = true;
    setFloodedScope(scope);
  }
  const next = advance(state);
  if (next !== state) setState(next);

  const root = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const { fragments } = next;
    const last = fragments.at(-1);
    if (!last) return undefined;
    const fold = (until: number) => {
      if (root.current && !protectsText(root.current)) setState((current) => withoutFinished(current, until));
    };
    const finished = fragments.at(-FADE.length - FOLDED_AT_ONCE);
    if (finished) fold(finished.id);
    const isFading = fragments.slice(-FADE.length).some(({ text, active }) => text && active);
    const timer = setTimeout(() => (isFading ? setState(withPause) : fold(last.id)), stepAfter(last));
    return () => clearTimeout(timer);
  }, [next]);

  return (
    <span ref={root} className={className}>
      {next.prefix}
      {next.fragments.map(({ id, text, active }, at) => (
        <span key={id} style={active ? FADE[next.fragments.length - 1 - at] : undefined}>
          {text}
        </span>
      ))}
      {next.overflow}
    </span>
  );
}
