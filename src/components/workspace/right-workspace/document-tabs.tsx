import { X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { getNextEnabledIndex } from "#src/components/ui/next-enabled-index.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { WorkspaceDocument, WorkspaceView } from "./workspace-state.ts";

/** Of a view; a document's is its id. */
export const panelId = (view: string): string => `right-workspace-panel-${view}`;
export const tabId = (view: string): string => `right-workspace-tab-${view}`;

type TabStripProps = { label: string; views: readonly string[]; className: string; children: ReactNode };

/** Beside each tab stands what closes it. A list of tabs may hold nothing but tabs, so it only owns those. */
export const TabStrip = ({ label, views, className, children }: TabStripProps) => (
  <div data-tab-strip="" className={className}>
    <div role="tablist" aria-label={label} aria-owns={views.map(tabId).join(" ")} className="sr-only" />
    {children}
  </div>
);

/** Moves the focus along the strip. What is shown stays until a tab is pressed. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const strip = event.currentTarget.closest("[data-tab-strip]");
  const tabs = [...(strip?.querySelectorAll<HTMLElement>("[role=tab]") ?? [])];
  const next = getNextEnabledIndex(
    event.key,
    tabs.indexOf(event.currentTarget),
    tabs.map(() => false),
  );
  if (next === null) return;
  event.preventDefault();
  tabs[next]?.focus();
}

/** Closes a tab, and leaves the focus on the first of the views that is there. */
export function closeTab(close: () => void, heirs: readonly (string | undefined)[]): void {
  const tabs = heirs.map((view) => view !== undefined && document.getElementById(tabId(view)));
  close();
  (tabs.find(Boolean) || undefined)?.focus();
}

type WorkspaceTabProps = {
  /** What its panel is called. */
  view: string;
  isActive: boolean;
  icon: ReactNode;
  label: string;
  title?: string | undefined;
  onActivate: () => void;
  onClose: () => void;
};

export function WorkspaceTab({ view, isActive, icon, label, title, onActivate, onClose }: WorkspaceTabProps) {
  const { t } = useTranslation();
  const tab = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const strip = tab.current?.closest("[data-tab-strip]");
    if (!isActive || !strip) return;
    // Also when the strip becomes narrower.
    const sizes = new ResizeObserver(() => tab.current?.scrollIntoView({ block: "nearest", inline: "nearest" }));
    sizes.observe(strip);
    return () => sizes.disconnect();
  }, [isActive]);
  return (
    <div
      ref={tab}
      role="presentation"
      data-titlebar-control=""
      className={cn(
        "group relative flex h-8 max-w-48 shrink-0 items-center rounded-control text-footnote transition-colors",
        isActive ? "bg-fill pr-7 font-medium text-primary" : "text-secondary hover:bg-fill-hover hover:text-primary",
      )}
      // The middle button closes, as in every strip of tabs.
      onAuxClick={({ button }) => button === 1 && onClose()}
    >
      <button
        type="button"
        role="tab"
        id={tabId(view)}
        data-titlebar-control=""
        aria-selected={isActive}
        aria-controls={panelId(view)}
        tabIndex={isActive ? 0 : -1}
        title={title}
        className="flex h-full min-w-0 cursor-pointer items-center gap-2 rounded-control px-2.5 -outline-offset-3"
        onClick={onActivate}
        onKeyDown={moveFocus}
      >
        {icon}
        <span className="truncate">{label}</span>
      </button>
      <button
        type="button"
        data-titlebar-control=""
        data-tooltip-disabled="true"
        aria-label={t("actionOn", { action: t("close"), name: label })}
        className={cn(
          "absolute right-1 grid size-6 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-active hover:text-primary",
          // Lies over the end of the name, which needs the room until somebody wants to close.
          !isActive && "bg-fill-hover opacity-0 touch:hidden group-hover:opacity-100 focus-visible:opacity-100",
        )}
        onClick={onClose}
      >
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </button>
    </div>
  );
}

type DocumentPreviewTabsProps = {
  documents: readonly WorkspaceDocument[];
  activeView: WorkspaceView | null;
  onActivateDocument: (id: string) => void;
  onCloseDocument: (id: string) => void;
};

export function DocumentPreviewTabs(props: DocumentPreviewTabsProps) {
  const { documents, activeView, onActivateDocument, onCloseDocument } = props;
  const close = (id: string, at: number) => {
    const neighbour = documents[at + 1] ?? documents[at - 1];
    closeTab(() => onCloseDocument(id), neighbour ? [neighbour.id] : ["browser", "artifacts"]);
  };
  return documents.map(({ id, path, filename, fileType }, at) => (
    <WorkspaceTab
      key={id}
      view={id}
      isActive={activeView?.type === "document" && activeView.id === id}
      icon={<FileTypeIcon name={filename} fileType={fileType} size={14} />}
      label={filename}
      title={path}
      onActivate={() => onActivateDocument(id)}
      onClose={() => close(id, at)}
    />
  ));
}
