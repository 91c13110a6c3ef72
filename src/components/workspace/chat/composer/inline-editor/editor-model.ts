/** The text without its references, and where in it they stand. */
export type InlineReference = { path: string; offset: number };
export type EditorModel = { text: string; references: InlineReference[] };
export type Caret = { offset: number; referencesBefore: number };

const REFERENCE = "data-inline-reference";
/** Gives the caret a place beside a reference. It is no part of the text. */
const MARKER = "\uFEFF";
const withoutMarkers = (text: string) => text.replaceAll(MARKER, "");

const pathOf = (node: Node) => (node instanceof Element && node.getAttribute(REFERENCE)) || undefined;
const isLineBreak = (node: Node | null) => node instanceof Element && node.tagName === "BR";

export function readEditor(root: Node): EditorModel {
  const model: EditorModel = { text: "", references: [] };
  let end = "";
  const read = (node: Node): void => {
    const path = pathOf(node);
    const written = isLineBreak(node) ? "\n" : node.nodeType === Node.TEXT_NODE ? node.textContent : undefined;
    end = path ? "" : written?.at(-1) || end;
    if (path) model.references.push({ path, offset: model.text.length });
    else if (typeof written === "string") model.text += withoutMarkers(written);
    else {
      const isBlock = node instanceof Element && /^(DIV|P)$/.test(node.tagName);
      if (isBlock && (model.text !== "" || model.references.length > 0)) model.text += "\n";
      node.childNodes.forEach(read);
    }
  };
  root.childNodes.forEach(read);
  // The last line of a box ends with a line feed of the browser's own; of a part of it, with the user's.
  if (root instanceof Element && end === "\n") model.text = model.text.slice(0, -1);
  return model;
}

export function readCaret(root: Node): Caret | undefined {
  const selection = getSelection();
  if (!selection?.focusNode || !root.contains(selection.focusNode)) return undefined;
  const before = document.createRange();
  before.setStart(root, 0);
  before.setEnd(selection.focusNode, selection.focusOffset);
  const { text, references } = readEditor(before.cloneContents());
  return { offset: text.length, referencesBefore: references.length };
}

/** `position` counts characters, and one for each reference. */
export function placeCaret(root: Node, position: number): void {
  let left = position;
  for (const [index, node] of root.childNodes.entries()) {
    const text = node.nodeType === Node.TEXT_NODE ? (node.textContent ?? "") : undefined;
    const length = text === undefined ? 1 : withoutMarkers(text).length;
    if (text !== undefined && left <= length) {
      let at = 0;
      for (let passed = 0; passed < left || text[at] === MARKER; at++) if (text[at] !== MARKER) passed++;
      getSelection()?.collapse(node, at);
      return;
    }
    if (text === undefined && left === 0) {
      getSelection()?.collapse(root, index);
      return;
    }
    left -= length;
  }
  getSelection()?.collapse(root, root.childNodes.length);
}

/** An arrow key would stop at a marker, and a deletion take nothing else, where the user sees nothing. */
export function passMarkers(backward: boolean, extend = false): void {
  const selection = getSelection();
  let node: Node | null | undefined = selection?.focusNode;
  if (!selection || !(node instanceof Text)) return;
  let at = selection.focusOffset;
  let passed: [Text, number] | undefined;
  while (node instanceof Text) {
    while (node.data[backward ? at - 1 : at] === MARKER) {
      at += backward ? -1 : 1;
      passed = [node, at];
    }
    if (at !== (backward ? 0 : node.length)) break;
    // Where a reference was deleted, the texts around it still stand apart.
    node = backward ? node.previousSibling : node.nextSibling;
    at = backward && node instanceof Text ? node.length : 0;
  }
  if (!passed) return;
  if (extend) selection.extend(...passed);
  else if (selection.isCollapsed) selection.collapse(...passed);
}

/** Through the browser's own command, so that it can be undone. */
export function replaceSelectedText(root: Node, text: string): void {
  const selection = getSelection();
  if (!selection?.rangeCount || !root.contains(selection.focusNode) || !root.contains(selection.anchorNode)) return;
  // As text, a line feed would become a block of its own.
  if (text === "\n" ? editCommand("insertLineBreak") : editCommand("insertText", text)) return;
  const range = selection.getRangeAt(0);
  range.deleteContents();
  const node = document.createTextNode(text);
  range.insertNode(node);
  selection.collapse(node, text.length);
}

/** Puts in what was copied or cut. A file goes with a message once, so a reference that stays where it is isn't doubled. */
export function replaceSelection(root: HTMLElement, { text, references }: EditorModel): void {
  const selection = getSelection();
  const stays = new Set(
    referencesIn(root)
      .filter((chip) => !selection?.containsNode(chip, true))
      .map(pathOf),
  );
  const missing = references.filter(({ path }) => !stays.has(path));
  // Put in as text, each further line takes longer than the one before: a thousand of them freeze the page.
  if (missing.length === 0 && !text.includes("\n")) {
    replaceSelectedText(root, text);
    return;
  }
  const box = document.createElement("div");
  writeEditor(box, { text, references: missing }, createReference);
  // The command that puts in elements, and can be undone, works only where any could be written.
  const { contentEditable } = root;
  root.contentEditable = "true";
  editCommand("insertHTML", box.innerHTML);
  root.contentEditable = contentEditable;
}

/** Deletes a reference as a whole. */
export function deleteReference(element: Node): void {
  const range = document.createRange();
  range.selectNode(element);
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
  if (!editCommand("delete")) range.deleteContents();
}

// Nothing newer writes into the undo history of an editable element.
const editCommand = (name: string, text?: string): boolean => document.execCommand?.(name, false, text) ?? false;

export function createReference(path: string): HTMLElement {
  const chip = document.createElement("span");
  chip.setAttribute(REFERENCE, path);
  chip.setAttribute("role", "group");
  Object.assign(chip, {
    contentEditable: "false",
    draggable: false,
    title: path,
    className: "mx-0.5 inline-flex h-[1lh] max-w-[min(216px,100%)] items-center align-bottom select-none",
  });
  return chip;
}

export const referencesIn = (root: ParentNode): HTMLElement[] => [
  ...root.querySelectorAll<HTMLElement>(`[${REFERENCE}]`),
];

/** Draws a model anew. `chipOf` gives the element that stands for a path. */
export function writeEditor(root: Element, { text, references }: EditorModel, chipOf: (path: string) => Node): void {
  const nodes: (Node | string)[] = [];
  let at = 0;
  for (const { path, offset } of references) {
    nodes.push(text.slice(at, offset) || MARKER, chipOf(path));
    at = offset;
  }
  const rest = text.slice(at);
  const needsMarker = rest === "" ? references.length > 0 : rest.endsWith("\n");
  root.replaceChildren(...nodes, rest + (needsMarker ? MARKER : ""));
}
