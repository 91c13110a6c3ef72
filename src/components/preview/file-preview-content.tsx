import { Search } from "lucide-react";
import {
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { leavesCornerToButtons } from "#src/components/ui/window/frameless-controls.ts";
import { FileTypeIcon } from "./file-type-icon.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { isEditable } from "#src/utils/editable.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { DownloadButton } from "./download-button.tsx";
import { identityOf, useVersion } from "./file-identity.ts";
import { FindBar, RepresentationControls } from "./find/find-bar.tsx";
import { usePreviewFind } from "./find/use-preview-find.ts";
import { usePreviewRepresentation } from "./find/use-representation.ts";
import { KindRouter } from "./kind-router.tsx";
import { WHOLE_TEXT } from "./kinds/all-marked.ts";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { resolveKind } from "./resolve-kind.ts";
import { scrollByKey } from "./scroll-by-key.ts";
import { isAgentSession, SessionName } from "./session-name.tsx";
import { TextFileHeader } from "./text-file-header.tsx";

export type FilePreviewContentProps = KindInputs & {
  /** When the device last saw it change, in seconds. */
  contentVersion?: number | undefined;
  /** When an agent made it, in milliseconds, as far as its conversation tells. */
  madeAt?: number | undefined;
  /** When it was made, in seconds. */
  createdAt?: number | undefined;
  /** Without a bar above the file, where its surroundings name it already. */
  bare?: boolean;
  /** Without that bar, the button that opens the search lies over the file's upper corner. */
  contextSearchToolbar?: boolean;
  searchButtonClassName?: string;
  /** Further controls at the end of that bar. */
  headerActions?: ReactNode;
  /** It fills a window of its own, which its bar moves. */
  isWindow?: boolean;
  /** Nothing else is there, so the keyboard is its from the beginning. */
  takesFocus?: boolean;
};

const ParsedView = laterComponent(async () => (await import("./find/parsed-view.tsx")).ParsedView);

/** A file of a device, to be read, looked at, played or searched, in whatever place it is given. */
export function FilePreviewContent(props: FilePreviewContentProps) {
  const { contentVersion, madeAt, createdAt, bare, contextSearchToolbar, searchButtonClassName, ...others } = props;
  const { headerActions, isWindow = false, takesFocus = isWindow, ...file } = others;
  const { t } = useTranslation();
  const version = useVersion(file.path, [file.size, contentVersion, madeAt]);
  const identity = identityOf(file, version);
  const find = usePreviewFind(identity);
  const kind = resolveKind(file);
  const representation = usePreviewRepresentation(kind, file.filename, find, identity, true);
  const place = useKeptPlace(file, version);
  const section = useRef<HTMLElement>(null);
  /** Each press that asks for the search brings the keyboard into its field. */
  const [openings, setOpenings] = useState(0);
  const { mode, canSearch, canIndex } = representation;

  const openFind = () => {
    find.setOpen(true);
    representation.open();
    setOpenings(openings + 1);
  };
  const closeFind = () => {
    find.setOpen(false);
    representation.close();
    section.current?.focus({ preventScroll: true });
  };
  const onKeyDownCapture = (event: ReactKeyboardEvent) => {
    if (!isOwn(event, section) || isComposing(event.nativeEvent)) return;
    const asks = asksForFind(event) && canSearch;
    // The browser would mark all that stands around it, too.
    const all = isWithControl(event, "a") && !isEditable(event.target) && section.current?.querySelector(WHOLE_TEXT);
    const markAll = all ? () => getSelection()?.selectAllChildren(all) : undefined;
    const act = asks ? openFind : event.key === "Escape" && find.open ? closeFind : markAll;
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  /** As long as nothing in the document has the keyboard, its keys scroll it. */
  const onKeyDown = (event: ReactKeyboardEvent) => {
    if (event.target !== section.current || isComposing(event.nativeEvent) || !scrollByKey(event, section.current))
      return;
    event.preventDefault();
    event.stopPropagation();
  };
  const findFromOutside = useEffectEvent((event: KeyboardEvent) => {
    if (!canSearch || event.defaultPrevented || !asksForFind(event) || isComposing(event)) return;
    if (!section.current?.checkVisibility() || !isFromItsOpener(event, section.current)) return;
    event.preventDefault();
    openFind();
  });
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => findFromOutside(event);
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
  useEffect(() => {
    if (takesFocus && !section.current?.contains(document.activeElement))
      section.current?.focus({ preventScroll: true });
  }, [takesFocus]);

  // Whoever has chosen the text finds the way back, also without a search.
  const bar = (find.open || mode === "parsed") && (
    <div
      data-titlebar-control=""
      className="order-last flex min-h-12 min-w-0 basis-full flex-wrap items-center gap-x-3.5 gap-y-1 py-1 @3xl:order-none @3xl:basis-auto @3xl:flex-nowrap"
    >
      {find.open && (
        <FindBar
          find={find}
          openings={openings}
          onClose={closeFind}
          className="w-auto min-w-70 flex-1 @3xl:w-96 @3xl:flex-none"
        />
      )}
      {representation.parsedSearch && <RepresentationControls representation={representation} page={find.activePage} />}
    </div>
  );
  const findButton = canSearch && !find.open && (
    <IconTooltipButton
      label={t("preview.find.open")}
      className={cn(ICON, bare && "absolute top-2 right-4 z-10 bg-surface", searchButtonClassName)}
      onClick={openFind}
    >
      <Search className="size-4" strokeWidth={1.75} aria-hidden />
    </IconTooltipButton>
  );
  // Where there is a bar for the search, it names the file, too.
  const namesItself = bare && !contextSearchToolbar && (kind === "text" || kind === "markdown");
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys of all that stands in it
    <section
      ref={section}
      aria-label={file.filename}
      data-file-preview-root=""
      // An overlay around it leaves Escape to the open search.
      data-owns-escape={find.open || undefined}
      // A press anywhere in the document makes it the one that is searched.
      tabIndex={-1}
      className="@container relative flex h-full min-h-0 flex-col outline-none"
      onKeyDownCapture={onKeyDownCapture}
      onKeyDown={onKeyDown}
    >
      {bare ? (
        bar && <div className="flex shrink-0 flex-wrap justify-center border-b border-line px-4">{bar}</div>
      ) : (
        <header
          className={cn(
            "flex min-h-12 shrink-0 flex-wrap items-center gap-x-2 border-b border-line pr-2 pl-4",
            // The system draws its buttons over the page's left corner there.
            isWindow && (leavesCornerToButtons() ? "window-drag pl-21" : "window-drag"),
          )}
        >
          <div className="flex h-12 min-w-0 flex-1 items-center">
            <FileHeading {...file} />
          </div>
          {bar}
          <div data-titlebar-control="" className={cn("flex items-center justify-end gap-1", bar && "@3xl:flex-1")}>
            {findButton}
            <DownloadButton {...file} />
            {headerActions}
          </div>
        </header>
      )}
      {bare && contextSearchToolbar && findButton}
      <div className="min-h-0 flex-1">
        {mode === "parsed" ? (
          <ParsedView
            key={`${identity} ${representation.readAttempt}`}
            client={file.client}
            path={file.path}
            find={find.find}
            onReload={representation.reload}
          />
        ) : (
          <KindRouter
            key={identity}
            {...file}
            {...place}
            documentHeader={namesItself && <TextFileHeader {...file} createdAt={createdAt} />}
            find={canIndex ? find.find : undefined}
            startPage={representation.jumpPage}
            sourceVersion={representation.jumpVersion}
            onParsedSourceChanged={representation.parsedSearch ? () => representation.change("parsed") : undefined}
          />
        )}
      </div>
    </section>
  );
}

const ICON =
  "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary";

const isWithControl = (event: KeyboardEvent | ReactKeyboardEvent, letter: string): boolean =>
  event.key.toLowerCase() === letter && (event.ctrlKey || event.metaKey) && !event.altKey;
const asksForFind = (event: KeyboardEvent | ReactKeyboardEvent): boolean => isWithControl(event, "f");

/**
 * Who has just pressed a file's card, tab or row still has the keyboard there, and means the file. Anywhere else the
 * browser's own search is meant.
 */
function isFromItsOpener({ target }: KeyboardEvent, section: HTMLElement): boolean {
  if (!(target instanceof Element) || !target.closest("button, a, [role=tree]")) return false;
  const around = target.closest("[data-file-preview-root], [role=dialog], [role=alertdialog]");
  return !around || around.contains(section);
}

/** A preview within another has its own keys. */
function isOwn({ target }: ReactKeyboardEvent, section: RefObject<HTMLElement | null>): boolean {
  return target instanceof Element && target.closest("[data-file-preview-root]") === section.current;
}

/** The view begins anew on another way to the device. The reader goes on where they were. */
function useKeptPlace(file: KindInputs, version: number) {
  const key = JSON.stringify([file.path, version]);
  const kept = useRef({ key, position: file.initialReadingPosition });
  return {
    get initialReadingPosition() {
      return kept.current.key === key ? kept.current.position : file.initialReadingPosition;
    },
    onReadingPositionChange: (position: number) => {
      kept.current = { key, position };
      file.onReadingPositionChange?.(position);
    },
  };
}

type FileHeadingProps = Pick<KindInputs, "client" | "path" | "filename" | "fileType" | "size">;

export function FileHeading({ client, path, filename, fileType, size }: FileHeadingProps) {
  return (
    <div className="flex min-w-0 flex-1 items-center gap-2.5">
      <FileTypeIcon name={filename} {...(fileType !== undefined && { fileType })} />
      <h2 className="truncate text-small font-medium" title={filename}>
        {isAgentSession(path) ? <SessionName client={client} path={path} name={filename} /> : filename}
      </h2>
      {size !== undefined && size > 0 && (
        <span className="shrink-0 text-footnote text-tertiary tabular-nums">{formatBytes(size)}</span>
      )}
    </div>
  );
}
