import { Laptop } from "lucide-react";
import { useEffect, useState } from "react";
import type { AgentId } from "#shared/agent-context.ts";
import type { ContextImportSource } from "#shared/context-import.ts";
import { Badge } from "#src/components/ui/badge.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { setWizard, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { grantAndScan } from "#src/stores/agent-context/wizard.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { SourceIcon } from "./agent-icon.tsx";
import { buildImportDevices, type ImportDevice, type PCNode } from "./import-devices.ts";
import { momentText } from "#src/utils/moment-text.ts";

type DevicesData = { sources: ContextImportSource[]; nodes: PCNode[]; failed: boolean; loading: boolean };

/** Read once, when somebody looks. Each of the two lists does without the other. */
export function useImportDevicesData(): DevicesData {
  const [data, setData] = useState<DevicesData>({ sources: [], nodes: [], failed: false, loading: true });
  useEffect(() => {
    const { isOver, end } = ownLife();
    const load = async () => {
      const client = getCurrentLocalServerClient();
      const [sources, nodes] = await Promise.all([
        client?.listContextImportSources().catch(() => undefined),
        client?.listHardwarePCNodes().catch(() => undefined),
      ]);
      const found = { sources: sources?.sources ?? [], nodes: nodes?.nodes ?? [] };
      if (!isOver()) setData({ ...found, failed: !sources, loading: false });
    };
    void load();
    return end;
  }, []);
  return data;
}

/** This computer beside the others that have brought sessions to the device. */
export function StepDevices() {
  const { t } = useTranslation("content");
  const probe = useAgentContextImportStore((state) => state.probe);
  const ownKey = useAgentContextImportStore(({ autoBackup }) => autoBackup?.localDeviceKey);
  const { sources, nodes, failed, loading } = useImportDevicesData();
  if (loading) return <SkeletonText lines={4} className="pt-2" />;
  // This computer may be one of those that the device knows.
  const own = probe?.deviceName.trim();
  const selfHostConnected = nodes.some(({ display_name: name }) => typeof name === "string" && name.trim() === own);
  const devices = buildImportDevices({ probe, ownKey, sources, nodes, selfHostConnected });
  return (
    <>
      {failed && <p role="alert">{t("contextImport.devices.failed")}</p>}
      {devices.some(({ connection }) => connection !== "local") && <p>{t("contextImport.devices.remoteHint")}</p>}
      <ul className="mt-2 divide-y divide-line">
        {devices.map((device) => (
          <DeviceRow key={device.key} device={device} />
        ))}
      </ul>
    </>
  );
}

/** Of several agents the user chooses one first. */
function importFromHere([agent, ...others]: readonly AgentId[]): void {
  if (agent && others.length === 0) void grantAndScan(agent);
  else setWizard({ step: "intro" });
}

function DeviceRow({ device }: { device: ImportDevice }) {
  const { t } = useTranslation("content");
  const { name, connection, agents, platform, sourceCount, lastImportAt, importable } = device;
  const isLocal = connection === "local";
  const time = momentText(lastImportAt * 1000);
  const names = new Intl.ListFormat(uiLocale(), { style: "narrow" }).format(agents.map((agent) => AGENT_NAMES[agent]));
  const summary =
    sourceCount && lastImportAt
      ? t("contextImport.devices.sourceSummary", { time })
      : t("contextImport.devices.neverImported");
  const about = isLocal
    ? names || t("contextImport.devices.localNoAgents")
    : [platform, summary].filter(Boolean).join(" · ");
  const badge = isLocal ? "thisDevice" : connection === "connected" ? "connected" : "offline";
  return (
    <li className="flex min-h-16 items-center gap-3 py-3">
      <SourceIcon>
        <Laptop />
      </SourceIcon>
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium text-primary" title={name}>
            {name}
          </span>
          <Badge variant="secondary">{t(`contextImport.devices.${badge}`)}</Badge>
        </span>
        <span className="block truncate text-footnote" title={about}>
          {about}
        </span>
      </span>
      {isLocal && (
        <Button variant="outline" disabled={!importable} onClick={() => importFromHere(agents)}>
          {t("contextImport.entry.action")}
        </Button>
      )}
    </li>
  );
}
