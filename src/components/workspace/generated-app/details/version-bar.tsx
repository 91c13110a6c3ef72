import { Check, Hammer, type LucideIcon, Undo2 } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { AppVersion } from "#src/services/apps/beside/versions.ts";
import { formatNextRun } from "#src/utils/schedule/schedule-text.ts";
import { computerTimezone } from "#src/utils/schedule/zones.ts";

/** When a version came to run, on this computer's clock. */
export const versionTime = ({ published_at }: AppVersion): string => formatNextRun(published_at, computerTimezone());
/** The same within a sentence. */
export const versionTimeInText = (version: AppVersion): string =>
  versionTime(version).replace(/^(Today|Yesterday)\b/, (day) => day.toLowerCase());

type AppVersionBarProps = {
  versions: readonly AppVersion[];
  selected: string | undefined;
  onSelect: (version: AppVersion) => void;
  /** Why none can be changed to at the moment. */
  disabledReason: string | undefined;
  /** The one that is built again: it alone says so. */
  building?: string | undefined;
  onRollback: ((version: AppVersion) => void) | undefined;
  onRestore: ((version: AppVersion) => void) | undefined;
};

/** All versions of an app, the newest first. */
export function AppVersionBar({ versions, selected, onSelect, ...actions }: AppVersionBarProps) {
  const { t } = useTranslation(["common", "apps"]);
  const row = useRef<HTMLLIElement>(null);
  const onSelected = useEffectEvent((commit: string | undefined) => {
    if (commit !== undefined) row.current?.scrollIntoView({ block: "nearest" });
  });
  useEffect(() => onSelected(selected), [selected]);
  return (
    <ul aria-label={t("apps:versions.title")} className="-mx-2 max-h-72 overflow-y-auto">
      {versions.map((version) => (
        <li
          key={version.commit}
          ref={version.commit === selected ? row : undefined}
          className={cn(
            "group/version relative rounded-control hover:bg-fill",
            version.commit === selected && "bg-fill",
          )}
        >
          <VersionRow
            version={version}
            isSelected={version.commit === selected}
            onSelect={() => onSelect(version)}
            {...actions}
          />
        </li>
      ))}
    </ul>
  );
}

type VersionRowProps = Pick<AppVersionBarProps, "disabledReason" | "building" | "onRollback" | "onRestore"> & {
  version: AppVersion;
  isSelected: boolean;
  onSelect: () => void;
};

function VersionRow(props: VersionRowProps) {
  const { version, isSelected, onSelect, disabledReason, building, onRollback, onRestore } = props;
  const { t } = useTranslation(["common", "apps"]);
  const { version_number: number, current, rollbackable, rollback_blocked: blocked, note } = version;
  const isPruned = !rollbackable && blocked === "binary_pruned";
  let action: { label: string; Icon: LucideIcon; run: () => void } | undefined;
  if (!current && rollbackable && onRollback)
    action = { label: t("apps:versions.rollbackHere"), Icon: Undo2, run: () => onRollback(version) };
  else if (!current && isPruned && onRestore)
    action = { label: t("apps:versions.restore.action"), Icon: Hammer, run: () => onRestore(version) };
  const reason = version.commit === building ? disabledReason : undefined;
  const caption = reason ?? (isPruned ? t("apps:versions.pruned") : note || undefined);
  return (
    <>
      <button
        type="button"
        aria-pressed={isSelected}
        title={note || undefined}
        className="flex min-h-10 w-full cursor-pointer items-start gap-3 rounded-control px-2 py-2.5 text-left text-small"
        onClick={onSelect}
      >
        <span className="min-w-5 font-medium tabular-nums">{number}</span>
        <span className="min-w-0 flex-1">
          <span className={current ? "text-primary" : "text-secondary"}>{versionTime(version)}</span>
          {note && caption !== note && <span className="sr-only">, {note}</span>}
          {caption && (
            <span title={caption} className="block truncate text-caption text-tertiary">
              {caption}
            </span>
          )}
        </span>
        {current && (
          <>
            <span className="sr-only">{t("apps:versions.current")}</span>
            <Check aria-hidden className="mt-0.5 size-4 text-success" strokeWidth={2} />
          </>
        )}
      </button>
      {action && (
        <PlainButton
          disabled={disabledReason !== undefined}
          className="absolute top-1 right-1 flex h-8 cursor-pointer items-center gap-1.5 rounded-chip bg-inherit px-2 text-footnote font-medium shown-near transition-opacity group-focus-within/version:opacity-100 group-hover/version:opacity-100 disabled:cursor-default disabled:text-tertiary"
          onClick={action.run}
        >
          <action.Icon aria-hidden className="size-3.5" strokeWidth={1.75} />
          {action.label}
        </PlainButton>
      )}
    </>
  );
}
