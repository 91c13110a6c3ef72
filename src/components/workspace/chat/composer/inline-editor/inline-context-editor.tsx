import {
  type AriaAttributes,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { cn } from "#src/components/ui/class-names.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { isComposing } from "#src/utils/composing.ts";
import { hasLongLine } from "#src/utils/long-line.ts";
import { useFreeFocus } from "../use-free-focus.ts";
import { copyReferences, readReferences } from "./copied-references.ts";
import {
  createReference,
  deleteReference,
  passMarkers,
  placeCaret,
  readCaret,
  readEditor,
  referencesIn,
  replaceSelectedText,
  replaceSelection,
  writeEditor,
} from "./editor-model.ts";
import { ReferenceContents } from "./reference-contents.tsx";

export type InlineFile = MessageAttachment & { path: string };

/** By path: how much text stands before each reference. */
export type ReferencePlaces = {
  get: (path: string) => number | undefined;
  set: (path: string, offset: number) => void;
};

type InlineContextEditorProps = {
  text: string;
  files: readonly InlineFile[];
  /** Where the first references go; without it, to the end of the text. */
  startsAt?: number | undefined;
  /** Where the caret stood in the text that this editor takes over, if it was being written. */
  takeCaret?: () => number | undefined;
  /** Outlives the editor. */
  places: ReferencePlaces;
  placeholder: string;
  disabled?: boolean;
  roomy?: boolean;
  /** To the list that the text has opened. */
  ties?: AriaAttributes | undefined;
  /** False when the composer doesn't take the text. */
  onTextChange: (text: string) => boolean;
  onRemove: (path: string, caret: number) => void;
  /** These can be pasted from now on. */
  onCopy: (paths: readonly string[]) => void;
  /** A reference has come back by undo, or was pasted. */
  onRestore: (path: string) => void;
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  onPaste?: (event: ClipboardEvent<HTMLElement>) => void;
  ref?: Ref<Pick<HTMLElement, "focus">>;
};

function whatIsAround(written: string, text: string): { before: string; behind: string } | undefined {
  if (text.endsWith(written)) return { before: text.slice(0, text.length - written.length), behind: "" };
  return text.startsWith(written) ? { before: "", behind: text.slice(written.length) } : undefined;
}

/** Writing around references to the library. Each of them behaves like one character. */
export function InlineContextEditor(props: InlineContextEditorProps) {
  const { text, files, placeholder, disabled = false, roomy = false, onTextChange, onRemove, onRestore, ref } = props;
  const root = useRef<HTMLDivElement>(null);
  const [chips] = useState(() => new Map<string, HTMLElement>());
  const [places] = useState(props.places);
  const [takeCaret] = useState(() => props.takeCaret);
  const caret = useRef(props.startsAt);
  /** Behind what was put in while the focus was elsewhere. */
  const behindNew = useRef<number>(undefined);
  const [isWordOpen, setWordOpen] = useState(false);
  /** What others have put around the text meanwhile. Writing it into the editor would tear the word apart. */
  const around = useRef<{ before: string; behind: string }>(undefined);
  const focus = () => {
    root.current?.focus();
    if (root.current && behindNew.current !== undefined) placeCaret(root.current, behindNew.current);
    behindNew.current = undefined;
  };
  useImperativeHandle(ref, () => ({ focus }));

  useLayoutEffect(() => {
    const editor = root.current;
    if (!editor) return;
    const written = takeCaret?.();
    const now = readEditor(editor);
    const shown = new Set(now.references.map(({ path }) => path));
    const isSame = now.text === text && shown.size === files.length && files.every(({ path }) => shown.has(path));
    around.current = isSame || !isWordOpen ? undefined : whatIsAround(now.text, text);
    if (around.current) return;
    if (!isSame) {
      const had = document.activeElement === editor ? readCaret(editor) : undefined;
      const added = files.filter(({ path }) => !shown.has(path));
      // A mode is taken off the beginning, and a message that comes back is put there.
      const isMoved = text.endsWith(now.text) || now.text.endsWith(text);
      const shift = isMoved ? text.length - now.text.length : 0;
      const offsetOf = (path: string) => {
        const place = places.get(path) ?? written ?? caret.current ?? text.length;
        return Math.min(Math.max(place + (shown.has(path) ? shift : 0), 0), text.length);
      };
      const references = files
        .map(({ path }) => ({ path, offset: offsetOf(path) }))
        .toSorted((one, other) => one.offset - other.offset);
      for (const { path, offset } of references) places.set(path, offset);
      writeEditor(editor, { text, references }, (path) => chips.get(path) ?? createReference(path));
      if (had) placeCaret(editor, Math.max(had.offset + shift, 0) + had.referencesBefore + added.length);
      const last = references.findLastIndex(({ path }) => path === added.at(-1)?.path);
      if (written !== undefined)
        behindNew.current = written + references.filter(({ offset }) => offset <= written).length;
      else if (!had && last >= 0) behindNew.current = (references[last]?.offset ?? 0) + last + 1;
      return;
    }
    // What undo brings back is the old element, whose contents are gone.
    for (const old of referencesIn(editor)) {
      const chip = chips.get(old.dataset["inlineReference"] ?? "");
      if (chip && chip !== old) old.replaceWith(chip);
    }
  }, [text, files, chips, places, takeCaret, isWordOpen]);

  useFreeFocus(focus);

  const publish = () => {
    const editor = root.current;
    if (!editor || disabled) return;
    const now = readEditor(editor);
    if (around.current) {
      for (const { path, offset } of now.references) places.set(path, offset);
      onTextChange(around.current.before + now.text + around.current.behind);
      return;
    }
    if (now.text !== text && !onTextChange(now.text)) {
      const references = files.map(({ path }) => ({ path, offset: places.get(path) ?? text.length }));
      writeEditor(editor, { text, references }, (path) => chips.get(path) ?? createReference(path));
      return;
    }
    caret.current = readCaret(editor)?.offset ?? now.text.length;
    const known = new Set(files.map(({ path }) => path));
    for (const [index, { path, offset }] of now.references.entries()) {
      places.set(path, offset);
      if (known.delete(path)) continue;
      const element = referencesIn(editor)[index];
      if (element) chips.set(path, element);
      onRestore(path);
    }
    for (const path of known) onRemove(path, caret.current);
  };

  const removeAdjacent = (backward: boolean): boolean => {
    const editor = root.current;
    const at = editor && getSelection()?.isCollapsed ? readCaret(editor) : undefined;
    if (!editor || !at) return false;
    const index = at.referencesBefore - (backward ? 1 : 0);
    const chip = referencesIn(editor)[index];
    if (!chip || readEditor(editor).references[index]?.offset !== at.offset) return false;
    deleteReference(chip);
    publish();
    return true;
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (disabled || isComposing(event.nativeEvent)) return;
    props.onKeyDown(event);
    if (event.defaultPrevented || !root.current) return;
    if (event.key === "Enter") {
      event.preventDefault();
      replaceSelectedText(root.current, "\n");
      publish();
    } else if (event.key === "ArrowLeft" || event.key === "ArrowRight") {
      passMarkers(event.key === "ArrowLeft", event.shiftKey);
    } else if (event.key === "Backspace" || event.key === "Delete") {
      const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey;
      const backward = event.key === "Backspace";
      if (isPlain && removeAdjacent(backward)) event.preventDefault();
      else passMarkers(backward);
    }
  };

  const onCopy = (event: ClipboardEvent) => {
    const selection = getSelection();
    if (!selection?.rangeCount || selection.isCollapsed) return;
    const model = readEditor(selection.getRangeAt(0).cloneContents());
    event.preventDefault();
    copyReferences(event.clipboardData, model);
    props.onCopy(model.references.map(({ path }) => path));
    if (event.type !== "cut") return;
    document.execCommand("delete");
    publish();
  };
  const onPaste = (event: ClipboardEvent<HTMLElement>) => {
    props.onPaste?.(event);
    const editor = root.current;
    if (event.defaultPrevented || !editor || disabled) return;
    event.preventDefault();
    const text = event.clipboardData.getData("text/plain").replaceAll("\r\n", "\n");
    // What comes in tells of itself, and a reference that is told of twice would come twice.
    replaceSelection(editor, readReferences(event.clipboardData) ?? { text, references: [] });
  };

  return (
    <>
      <div
        ref={root}
        role="textbox"
        aria-multiline
        aria-label={placeholder}
        aria-disabled={disabled}
        {...props.ties}
        tabIndex={0}
        data-chat-composer=""
        contentEditable={disabled ? false : "plaintext-only"}
        suppressContentEditableWarning
        className={cn(
          "block max-h-[min(40vh,320px)] w-full overflow-y-auto bg-transparent px-2 text-body wrap-anywhere outline-none",
          // As in the plain composer.
          hasLongLine(text) ? "whitespace-pre" : "whitespace-pre-wrap",
          roomy ? "min-h-[2lh]" : "min-h-[1lh]",
          text === "" &&
            files.length === 0 &&
            "before:pointer-events-none before:float-left before:h-0 before:text-tertiary before:content-[attr(aria-label)]",
        )}
        onInput={publish}
        onCompositionStart={() => setWordOpen(true)}
        onCompositionEnd={() => setWordOpen(false)}
        onBlur={({ currentTarget }) => {
          caret.current = readCaret(currentTarget)?.offset ?? caret.current;
          behindNew.current = undefined;
        }}
        onKeyDown={onKeyDown}
        onDragStart={(event) => {
          // The browser would take the words along without their files.
          const isTaken = (chip: Node) => getSelection()?.containsNode(chip, true);
          if (referencesIn(event.currentTarget).some(isTaken)) event.preventDefault();
        }}
        onCopy={onCopy}
        onCut={onCopy}
        onPaste={onPaste}
      />
      {files.map((file) => (
        <Chip key={file.path} file={file} chips={chips} />
      ))}
    </>
  );
}

/**
 * Its element lives in the text, where the browser moves it about. One that stands there already is taken: the undo
 * history knows no other.
 */
function Chip({ file, chips }: { file: InlineFile; chips: Map<string, HTMLElement> }) {
  const [element] = useState(() => chips.get(file.path) ?? createReference(file.path));
  useLayoutEffect(() => {
    chips.set(file.path, element);
    return () => void chips.delete(file.path);
  }, [chips, file.path, element]);
  return createPortal(<ReferenceContents {...file} />, element);
}
