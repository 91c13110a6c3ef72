import { Component, type ComponentProps, createRef, type ReactNode } from "react";

type End = {
  node: Node;
  offset: number;
  /** How much text stands before it; none outside the element. */
  behind?: number;
};
type Selected = { anchor: End; focus: End };

function endOf(root: Node, node: Node, offset: number): End {
  if (!root.contains(node)) return { node, offset };
  const before = document.createRange();
  before.setStart(root, 0);
  before.setEnd(node, offset);
  return { node, offset, behind: before.toString().length };
}

/** The end of a selection in what stands in the element now. */
function find(root: Node, { node, offset, behind }: End): [Node, number] {
  if (behind === undefined) return [node, offset];
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  let left = behind;
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    if (left <= text.length) return [text, left];
    left -= text.length;
  }
  return [root, root.childNodes.length];
}

type SteadySelectionProps = Omit<ComponentProps<"div">, "ref">;

/**
 * Holds a text that grows. Each word that comes writes a piece of it anew, and the browser drops what is selected
 * there; here it stays selected. Only a class hears of a change before it is made.
 */
export class SteadySelection extends Component<SteadySelectionProps> {
  readonly #root = createRef<HTMLDivElement>();

  override getSnapshotBeforeUpdate(): Selected | null {
    const root = this.#root.current;
    const selection = document.getSelection();
    // Where one has only pressed the mouse is the beginning of what one selects next.
    if (!root || !selection?.anchorNode || !selection.focusNode) return null;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    const selected = { anchor: endOf(root, anchorNode, anchorOffset), focus: endOf(root, focusNode, focusOffset) };
    return selected.anchor.behind === undefined && selected.focus.behind === undefined ? null : selected;
  }

  override componentDidUpdate(_before: SteadySelectionProps, _state: unknown, selected: Selected | null): void {
    const root = this.#root.current;
    const selection = document.getSelection();
    if (!selected || !root || !selection) return;
    const { anchor, focus } = selected;
    const isSame = ({ node, offset }: End, now: Node | null, at: number) => node === now && offset === at;
    if (
      isSame(anchor, selection.anchorNode, selection.anchorOffset) &&
      isSame(focus, selection.focusNode, selection.focusOffset)
    )
      return;
    selection.setBaseAndExtent(...find(root, anchor), ...find(root, focus));
  }

  override render(): ReactNode {
    return <div {...this.props} ref={this.#root} />;
  }
}
