import { ArrowRight, EyeOff, Folder, KeyRound } from "lucide-react";
import type { ReactNode } from "react";
import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { AgentIcon, SourceIcon } from "./agent-icon.tsx";

/** What would go to the device, before anything does. */
export function StepPlan({ plan }: { plan: AgentContextImportSnapshot }) {
  const { t } = useTranslation("content");
  const { counts, planTotal, planBytes } = plan;
  const rows = [
    { key: "new", count: counts.new, label: t("contextImport.confirm.new") },
    { key: "changed", count: counts.changed, label: t("contextImport.confirm.changed") },
    {
      key: "conflict",
      count: counts.conflict,
      label: t("contextImport.confirm.conflict"),
      note: t("contextImport.confirm.conflictNote"),
    },
  ];
  return (
    <>
      <div className="flex items-center gap-5 pt-2 pb-4">
        <Place name={AGENT_NAMES[plan.agent]} where={plan.deviceName} icon={<AgentIcon agent={plan.agent} />} />
        <ArrowRight size={16} strokeWidth={1.75} className="shrink-0 text-rest" aria-hidden />
        <Place
          name={t("contextLibrary.root.localContext")}
          where={deviceNameOf(plan.deviceSn)}
          icon={
            <SourceIcon>
              <Folder />
            </SourceIcon>
          }
        />
      </div>
      <dl className="divide-y divide-line text-primary">
        {rows
          .filter(({ count }) => count > 0)
          .map(({ key, count, label, note }) => (
            <div key={key} className="flex items-baseline justify-between gap-4 py-2.5">
              <dt>
                {label}
                {note && <span className="block text-footnote text-secondary">{note}</span>}
              </dt>
              <dd className="tabular-nums">{count.toLocaleString(uiLocale())}</dd>
            </div>
          ))}
        <div className="flex justify-between gap-4 py-2.5 font-semibold">
          <dt>{t("contextImport.confirm.together")}</dt>
          <dd className="tabular-nums">
            {t("contextImport.confirm.files", { count: planTotal, size: formatBytes(planBytes) })}
          </dd>
        </div>
      </dl>
      <ul className="flex flex-col gap-2 pt-4 text-footnote">
        <Note icon={<KeyRound />}>{t("contextImport.confirm.masked")}</Note>
        {counts.excluded > 0 && (
          <Note icon={<EyeOff />}>{t("contextImport.confirm.excluded", { count: counts.excluded })}</Note>
        )}
      </ul>
    </>
  );
}

type PlaceProps = { name: string; where: string; icon: ReactNode };

const Place = ({ name, where, icon }: PlaceProps) => (
  <div className="flex min-w-0 items-center gap-3">
    {icon}
    <div className="min-w-0">
      <div className="truncate font-medium text-primary" title={name}>
        {name}
      </div>
      <div className="truncate text-footnote" title={where}>
        {where}
      </div>
    </div>
  </div>
);

const Note = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <li className="flex gap-2.5 [&_svg]:mt-0.5 [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:stroke-[1.75] [&_svg]:text-rest">
    {icon}
    {children}
  </li>
);
