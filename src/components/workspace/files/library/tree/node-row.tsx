import { ChevronRight, Ellipsis } from "lucide-react";
import { memo, type ReactNode } from "react";
import { isAgentSession, useSessionName } from "#src/components/preview/session-name.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { RowIcon } from "./row-icon.tsx";
import type { NodeRow } from "./rows.ts";

const FOLD = <ChevronRight size={14} strokeWidth={1.75} aria-hidden className="text-rest" />;

/** Deep down the steps become small, or names would end up beyond the edge. */
const indentOf = (depth: number) => 16 * Math.min(depth, 6) + Math.min(Math.max(depth - 6, 0), 12);

/** Where a row stands. What can't be unfolded leaves as much room as the sign for that takes. */
export const placeOf = (top: number, depth: number, hasNoSign = false) => ({
  top,
  paddingInlineStart: 7 + indentOf(depth) + (hasNoSign ? 22 : 0),
});

type NodeRowProps = {
  row: NodeRow;
  id: string;
  index: number;
  top: number;
  client: LocalServerClient | null;
  /** Shown in the rest of the page. */
  isFocus: boolean;
  /** One of several that an action is done with. */
  isChosen: boolean;
  hasKeyFocus: boolean;
  hasCheckbox: boolean;
  isMenuOpen: boolean;
  isDropTarget: boolean;
  /** Of an open folder, all that is in view shows where the drop would go. */
  isInDropTarget: boolean;
  canDrag: boolean;
  /** Has a button for the row's menu. */
  hasMenu: boolean;
  badge?: ReactNode;
  /** Stands in place of the name while it is changed. */
  rename?: ReactNode;
};

/** Around the row that has the keyboard. High contrast would take a shadow away, and marks chosen rows by outlines. */
export const KEY_MARK =
  "group-focus-visible/tree:data-key-focus:z-1 group-focus-visible/tree:data-key-focus:outline-3! group-focus-visible/tree:data-key-focus:outline-ring!";

/** An entry of the tree. The tree itself hears what is done with it, so rows that scroll by cost little. */
export const ContextTreeNodeRow = memo(function ContextTreeNodeRow(props: NodeRowProps) {
  return isAgentSession(props.row.path) ? <SessionRow {...props} /> : <EntryRow {...props} label={props.row.label} />;
});

function SessionRow(props: NodeRowProps) {
  const { row, client } = props;
  return <EntryRow {...props} label={useSessionName({ client, path: row.path, name: row.label, isInFolder: true })} />;
}

function EntryRow(props: NodeRowProps & { label: string }) {
  const { label, row, id, index, top, client, isFocus, isChosen, hasKeyFocus, hasCheckbox, isMenuOpen, badge, rename } =
    props;
  return (
    <div
      role="treeitem"
      id={id}
      aria-level={row.depth + 1}
      aria-selected={isFocus || isChosen}
      aria-expanded={row.isDir ? row.expanded : undefined}
      aria-label={label}
      data-row={index}
      data-file-path={row.path}
      data-key-focus={hasKeyFocus || undefined}
      draggable={props.canDrag && !row.isRoot && !row.fixed && !rename}
      title={label}
      className={cn(
        "group/row absolute inset-x-0 flex h-[34px] cursor-pointer items-center gap-2 rounded-control pr-2 text-small text-secondary select-none",
        KEY_MARK,
        isFocus && !isChosen
          ? "bg-selected font-medium text-primary shadow-sheet"
          : isChosen
            ? "bg-brand-soft text-primary"
            : isMenuOpen
              ? "bg-track text-primary"
              : "hover:bg-track hover:text-primary",
        props.isInDropTarget && "bg-brand-soft",
        props.isDropTarget && "ring-2 ring-accent",
      )}
      style={placeOf(top, row.depth, !row.isDir)}
    >
      {row.isDir && (
        <span
          data-part="fold"
          className={cn("-m-1.25 shrink-0 p-1.25 transition-transform", row.expanded && "rotate-90")}
        >
          {FOLD}
        </span>
      )}
      {hasCheckbox && (
        <Checkbox data-part="check" tabIndex={-1} aria-label={label} checked={isChosen} className="shrink-0" />
      )}
      <RowIcon row={row} client={client} />
      {rename ?? (
        <span dir="auto" className="min-w-0 flex-1 truncate text-left">
          {label}
        </span>
      )}
      {badge}
      {props.hasMenu && !rename && <MenuButton name={label} isOpen={isMenuOpen} />}
    </div>
  );
}

function MenuButton({ name, isOpen }: { name: string; isOpen: boolean }) {
  const { t } = useTranslation("content");
  return (
    <button
      type="button"
      data-part="menu"
      tabIndex={-1}
      aria-label={t("contextLibrary.tree.actionsOf", { name })}
      aria-haspopup="menu"
      aria-expanded={isOpen}
      className={cn(
        "grid size-6.5 shrink-0 cursor-pointer place-items-center rounded-chip text-rest group-hover/row:opacity-100 hover:bg-fill-active hover:text-primary",
        !isOpen && "shown-near group-focus-visible/tree:group-data-key-focus/row:opacity-100",
      )}
    >
      <Ellipsis size={16} strokeWidth={1.75} aria-hidden />
    </button>
  );
}
