import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";

type RecycleSortButtonProps<Field extends string> = {
  label: string;
  field: Field;
  sortBy: Field;
  order: "asc" | "desc";
  className?: string;
  onSort: (field: Field) => void;
};

/** The head of a column, by which the list can be ordered. */
export function RecycleSortButton<Field extends string>(props: RecycleSortButtonProps<Field>) {
  const { label, field, sortBy, order, className, onSort } = props;
  const { t } = useTranslation("content");
  const isActive = sortBy === field;
  const [now, next] = order === "asc" ? (["Asc", "Desc"] as const) : (["Desc", "Asc"] as const);
  const name = isActive
    ? t("files.sortActiveAction", {
        label,
        direction: t(`files.sortDirection${now}`),
        nextDirection: t(`files.sortDirection${next}`),
      })
    : t("files.sortInactiveAction", { label });
  return (
    <button
      type="button"
      aria-label={name}
      className={cn(
        "flex cursor-pointer items-center gap-1.5 text-footnote font-medium",
        isActive ? "text-primary" : "text-tertiary hover:text-primary",
        className,
      )}
      onClick={() => onSort(field)}
    >
      {label}
      {isActive && (
        <svg viewBox="0 0 8 6" width={8} height={6} aria-hidden className={order === "asc" ? "rotate-180" : ""}>
          <path d="M0 0h8L4 6z" fill="currentColor" />
        </svg>
      )}
    </button>
  );
}
