import { useEffect } from "react";
import { canonicalSn } from "#shared/device-serial.ts";
import { finite, list, openRecord, optional, or, text } from "#shared/readers.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { InfoPanel, InfoRow } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { useDeviceTelemetryStore } from "#src/stores/relay/telemetry.ts";
import { formatBootedAt, formatBytes, formatUptime, resolveLinkSpeedText } from "#src/utils/device-figures/figures.ts";
import { DeviceSubPage } from "../device-sub-page.tsx";
import { RuntimeCpuCard, RuntimeMemoryCard } from "./blocks.tsx";

const EVERY_MS = 5000;

const status = openRecord({
  cpu_usage_percent: optional(finite),
  memory_usage_percent: optional(finite),
  memory_used_bytes: optional(finite),
  memory_total_bytes: optional(finite),
});
const overview = openRecord({ uptime_seconds: optional(finite), firmware_version: optional(text(64)) });
const network = openRecord({
  interfaces: or(
    list(openRecord({ name: or(text(64), ""), speed: or(text(64), ""), status: or(text(64), "") }), 64),
    [],
  ),
});

/** What the device tells of itself, asked anew as long as somebody looks. */
export function useDeviceTelemetry(client: LocalServerClient, everyMs?: number) {
  const refresh = useDeviceTelemetryStore((state) => state.refresh);
  useEffect(
    () => whileSeen(() => void refresh(client), { atOnce: true, ...(everyMs && { everyMs }) }),
    [client, refresh, everyMs],
  );
  return useDeviceTelemetryStore((state) => state.bySn[canonicalSn(client.deviceSn) ?? ""]);
}

export const DeviceRuntimePage = () => <DeviceSubPage>{(client) => <Runtime client={client} />}</DeviceSubPage>;

function Runtime({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("deviceSettings");
  const told = useDeviceTelemetry(client, EVERY_MS);
  if (!told || told.status === "loading") return <SkeletonText lines={5} />;
  if (told.status === "failed")
    return (
      <DataUnavailableState
        availability="failed"
        onAction={() => void useDeviceTelemetryStore.getState().refresh(client)}
      />
    );
  const now = status(told.systemStatus) ?? {};
  const { uptime_seconds: uptime = NaN, firmware_version: version } = overview(told.overview) ?? {};
  const labels = { day: t("runtime.day"), hour: t("runtime.hour"), minute: t("runtime.minute") };
  const size = (bytes: number | undefined) => (bytes === undefined ? undefined : formatBytes(bytes));
  return (
    <>
      <InfoPanel>
        <div className="divide-y divide-line">
          <RuntimeCpuCard
            title={t("runtime.processor")}
            totalLabel={t("runtime.processorText")}
            percent={now.cpu_usage_percent ?? NaN}
          />
          <RuntimeMemoryCard
            title={t("runtime.memory")}
            used={size(now.memory_used_bytes)}
            total={size(now.memory_total_bytes)}
            percent={now.memory_usage_percent ?? NaN}
          />
        </div>
      </InfoPanel>
      <InfoPanel>
        <InfoRow label={t("runtime.uptime")} value={formatUptime(uptime, labels)} />
        <InfoRow label={t("runtime.since")} value={formatBootedAt(uptime)} />
        <InfoRow
          label={t("runtime.network")}
          value={resolveLinkSpeedText(network(told.networks)?.interfaces ?? []) ?? "–"}
        />
        <InfoRow label={t("runtime.version")} value={version ?? "–"} last />
      </InfoPanel>
    </>
  );
}
