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

/**
 * What is selected in a text that is plain because the code for rich text is still to come. The marks in it will go, so
 * the place is known by its words, and by how often they stand before it.
 */
function selectedInPlainText() {
  const selection = document.getSelection();
  const plain = selection?.anchorNode?.parentElement?.closest(".markdown-unread");
  if (!selection || !plain?.contains(selection.focusNode)) return undefined;
  const range = selection.getRangeAt(0).cloneRange();
  const words = range.toString();
  if (!words) return undefined;
  range.setEnd(range.startContainer, range.startOffset);
  range.setStart(plain, 0);
  return { words, earlier: range.toString().split(words).length - 1, parent: plain.parentNode?.parentNode };
}

type SteadySelectionProps = Omit<ComponentProps<"div">, "ref">;

/**
 * Holds a text that grows. Each word that comes writes a piece of it anew, and the browser drops what is selected
 * there; here it stays selected. Only a class hears of a change before it is made.
 */
export class SteadySelection extends Component<SteadySelectionProps> {
  readonly #root = createRef<HTMLDivElement>();
  /** While this is made, the plain text whose place it takes still stands. */
  #plain = selectedInPlainText();

  override componentDidMount(): void {
    const root = this.#root.current;
    const plain = this.#plain;
    this.#plain = undefined;
    if (!root || !plain || plain.parent !== root.parentNode) return;
    const parts = root.textContent.split(plain.words);
    if (parts.length < plain.earlier + 2) return;
    const behind = parts.slice(0, plain.earlier + 1).join(plain.words).length;
    const at = (behind: number) => find(root, { node: root, offset: 0, behind });
    document.getSelection()?.setBaseAndExtent(...at(behind), ...at(behind + plain.words.length));
  }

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
