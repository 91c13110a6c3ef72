import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import "#src/i18n/profile.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useDeviceTelemetryStore } from "#src/stores/relay/telemetry.ts";
import {
  deriveEntryStorage,
  type EntryStorage,
  formatStorageBytes,
  storageBlock,
  type StorageCategory,
  type StorageKey,
} from "#src/utils/device-figures/storage.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { DeviceSubPage } from "../device-sub-page.tsx";
import { useDeviceTelemetry } from "../runtime/runtime-page.tsx";
import { useDeviceStorageBreakdown } from "./use-storage-breakdown.ts";

/** One hue in steps, so that the bar stays calm; what isn't the user's is grey. */
const COLORS: Record<StorageKey, string> = {
  image: "bg-mark",
  video: "bg-mark/75",
  audio: "bg-mark/55",
  document: "bg-mark/40",
  other: "bg-mark/25",
  recycle: "bg-warning/60",
  system: "bg-rest",
};

export const DeviceStoragePage = () => <DeviceSubPage>{(client) => <Storage client={client} />}</DeviceSubPage>;

function Storage({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("deviceSettings");
  const { gotoSection } = useSettingsNav();
  const told = useDeviceTelemetry(client);
  const figures = deriveEntryStorage(storageBlock(told?.overview?.["storage"]));
  const { categories, scanning, incomplete, ready, recycleSupported } = useDeviceStorageBreakdown(client, figures);
  if (!figures && (!told || told.refreshing)) return <SkeletonText lines={6} />;
  if (!figures && told?.errors.overview)
    return (
      <DataUnavailableState
        availability="failed"
        onAction={() => void useDeviceTelemetryStore.getState().refresh(client)}
      />
    );
  const status = scanning ? "scanning" : incomplete ? "incomplete" : ready ? undefined : "overviewOnly";
  return (
    <StorageUsageCard
      figures={figures}
      categories={categories.filter(({ key }) => key !== "recycle" || recycleSupported)}
      status={status && t(`storage.${status}`)}
      onOpen={(storageCategory) =>
        gotoSection("device-storage-category", { deviceId: client.deviceSn, storageCategory })
      }
    />
  );
}

type CardProps = {
  figures: EntryStorage | undefined;
  categories: readonly StorageCategory[];
  status: string | undefined;
  onOpen: (category: StorageKey) => void;
};

function StorageUsageCard({ figures, categories, status, onOpen }: CardProps) {
  const { t } = useTranslation(["deviceSettings", "profile"]);
  const size = (bytes: number) => formatStorageBytes(bytes, figures?.displayBase);
  return (
    <InfoPanel>
      <div className="grid gap-3 border-b border-line pt-4 pb-3">
        <p className="flex items-baseline justify-between gap-6 text-small">
          {t("storage.used")}
          <span className="text-secondary tabular-nums">
            {figures ? `${size(figures.usedBytes)} / ${size(figures.totalBytes)}` : "-"}
          </span>
        </p>
        <div aria-hidden className="flex h-3 gap-px overflow-hidden rounded-[3px] bg-fill-active">
          {figures &&
            categories.map(({ key, bytes }) => (
              <span
                key={key}
                className={cn("h-full shrink-0", COLORS[key], bytes > 0 && "min-w-2")}
                style={{ width: `${Math.min(100, (bytes / figures.totalBytes) * 100)}%` }}
              />
            ))}
        </div>
        <p role="status" className="text-footnote text-tertiary empty:hidden">
          {status}
        </p>
      </div>
      {categories.map(({ key, bytes }) => {
        const color = <span aria-hidden className={cn("block size-2.5 rounded-[2px]", COLORS[key])} />;
        const amount = <span className="tabular-nums">{size(bytes)}</span>;
        return key === "system" ? (
          <div key={key} className="flex min-h-13 items-center gap-3 text-small">
            {color}
            <span className="min-w-0 flex-1 truncate">{t("storage.system")}</span>
            <span className="mr-7 text-secondary">{amount}</span>
          </div>
        ) : (
          <SettingsNavigationRow
            key={key}
            icon={color}
            label={t(`profile:deviceStorage.categories.${key}`)}
            value={amount}
            onClick={() => onOpen(key)}
          />
        );
      })}
    </InfoPanel>
  );
}
