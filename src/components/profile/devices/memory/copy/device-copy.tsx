import { useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import type { SyncInterval } from "#shared/memory/sync.ts";
import { Select } from "#src/components/ui/select.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useNow } from "#src/hooks/use-now.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { allowCopies, syncNow, usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { inOneText } from "#src/utils/sentences.ts";
import { copyTrouble } from "./copy-trouble.ts";

const INTERVALS = {
  "5m": { value: 5, unit: "minutes" },
  "30m": { value: 30, unit: "minutes" },
  "1h": { value: 1, unit: "hours" },
  "24h": { value: 24, unit: "hours" },
} as const satisfies Record<string, SyncInterval>;
type IntervalName = keyof typeof INTERVALS;
const intervalNames = Object.keys(INTERVALS) as IntervalName[];
const nameOf = ({ value, unit }: SyncInterval) => `${value}${unit.charAt(0)}` as IntervalName;

type Props = { snapshot: PortableMemorySnapshot; device: string; onChanged: (done: Promise<boolean>) => void };

/** Whether the days are on the device, and if not, what helps. */
export function DeviceCopy({ snapshot, device, onChanged }: Props) {
  const { t } = useTranslation("memory");
  const { lastSyncResult, setSyncInterval } = usePortableMemoryStore();
  const isThere = useConnectionStore(
    ({ phase, result }) => phase === "connected" && snMatches(result?.deviceSn, snapshot.backupTargetSn),
  );
  const [isAsked, setAsked] = useState(false);
  const isBusy = isAsked || snapshot.syncing === true;
  const trouble = lastSyncResult && copyTrouble(lastSyncResult);
  const press = async (work: () => Promise<void>) => {
    setAsked(true);
    const done = work().then(
      () => true,
      () => false,
    );
    onChanged(done);
    await done;
    setAsked(false);
  };
  return (
    <InfoPanel>
      <ProfileSettingRow
        label={t("copy.title", { device })}
        description={<CopyState snapshot={snapshot} device={device} isThere={isThere} isWhole={!trouble} />}
        status={!isBusy && !snapshot.privacy && trouble && t(`copy.errors.${trouble}`, { device })}
        statusTone="error"
        statusRole="alert"
        control={
          <>
            <Select
              className="w-44"
              ariaLabel={t("copy.interval")}
              value={nameOf(snapshot.syncInterval ?? INTERVALS["30m"])}
              options={intervalNames.map((value) => ({ value, label: t(`copy.every.${value}`) }))}
              onChange={(name) => onChanged(setSyncInterval(INTERVALS[name]))}
            />
            <GhostButton
              disabled={!isThere || isBusy || snapshot.privacy}
              onClick={() => void press(trouble === "stopped" ? allowCopies : syncNow)}
            >
              {t(trouble === "stopped" ? "copy.allow" : "copy.now")}
            </GhostButton>
          </>
        }
      />
    </InfoPanel>
  );
}

type StateProps = { snapshot: PortableMemorySnapshot; device: string; isThere: boolean; isWhole: boolean };

function CopyState({ snapshot: { privacy, syncing, lastSyncAt }, device, isThere, isWhole }: StateProps) {
  const { t } = useTranslation("memory");
  const now = useNow(20_000);
  const when = formatRelativeTime(lastSyncAt, Math.max(now, lastSyncAt ?? 0));
  if (syncing) return t("copy.running");
  if (privacy) return t("copy.paused");
  if (!isThere) return inOneText(when && t("copy.last", { when }), t("copy.away", { device }));
  if (!when) return t("copy.never");
  return t(isWhole ? "copy.done" : "copy.last", { when });
}
