import { useState } from "react";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/** What the pages can do without. Nothing of it is the user's own: no words, no choices, no sign-in. */
const CACHES = {
  lists: [
    STORAGE_KEYS.workspaceAgentsByDevice,
    STORAGE_KEYS.meetingListByOwnerDevice,
    STORAGE_KEYS.albumsLanding,
    STORAGE_KEYS.appPreviews,
  ],
  places: [STORAGE_KEYS.chatScrollMemory],
  log: [STORAGE_KEYS.clientLogs],
} as const;
type Cache = keyof typeof CACHES;

/** Each window has a part of the log to itself, and each account its own lists: their names begin like that of the whole. */
const keysOf = (cache: Cache) =>
  storage.keys().filter((key) => (CACHES[cache] as readonly string[]).includes(/^[^.:]+/.exec(key)?.[0] ?? ""));

const sizeOf = (cache: Cache) =>
  keysOf(cache).reduce((sum, key) => sum + new TextEncoder().encode(storage.getString(key) ?? "").length, 0);

type CacheActionRowProps = {
  title: string;
  description: string;
  value?: string;
  actionLabel: string;
  onAction: () => void;
  disabled?: boolean;
};

/** One thing that can be cleared. */
function CacheActionRow(props: CacheActionRowProps) {
  const { title, description, value, actionLabel, onAction, disabled = false } = props;
  const { t } = useTranslation();
  return (
    <div className="flex min-h-[54px] items-center gap-6 border-b border-line py-2.5 last:border-b-0">
      <div className="min-w-0 flex-1">
        <div className="truncate text-small">{title}</div>
        <div className="text-footnote wrap-anywhere text-tertiary">{description}</div>
      </div>
      <div className="flex shrink-0 items-center gap-3">
        {value && <span className="text-small text-secondary tabular-nums">{value}</span>}
        <PlainButton
          aria-label={t("actionOn", { action: actionLabel, name: title })}
          disabled={disabled}
          className="h-[30px] min-w-15 cursor-pointer rounded-control bg-fill px-3 text-footnote font-medium transition-colors hover:bg-fill-active disabled:cursor-not-allowed disabled:opacity-50 disabled:hover:bg-fill"
          onClick={onAction}
        >
          {actionLabel}
        </PlainButton>
      </div>
    </div>
  );
}

/** What the application keeps only so that it can show it at once, and how much that is. */
export function ClearCachePage() {
  const { t } = useTranslation("profile");
  const [sizes, setSizes] = useState(measure);
  const clear = (cache: Cache) => {
    storage.deleteMany(keysOf(cache));
    setSizes(measure());
  };
  return (
    <SubViewLayout description={t("clearCache.intro")}>
      <InfoPanel>
        {(Object.keys(CACHES) as Cache[]).map((cache) => (
          <CacheActionRow
            key={cache}
            title={t(`clearCache.${cache}.title`)}
            description={t(`clearCache.${cache}.description`)}
            value={formatBytes(sizes[cache])}
            actionLabel={t("clearCache.clear")}
            disabled={sizes[cache] === 0}
            onAction={() => clear(cache)}
          />
        ))}
      </InfoPanel>
    </SubViewLayout>
  );
}

const measure = () => ({ lists: sizeOf("lists"), places: sizeOf("places"), log: sizeOf("log") });
