import type { ContextImportSource } from "#shared/context-import.ts";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";
import { momentText } from "#src/utils/moment-text.ts";

type Props = { remote: readonly ContextImportSource[]; legacy: readonly ContextImportSource[] };

/** What this computer can only look at. */
export function RemoteSources({ remote, legacy }: Props) {
  const { t } = useTranslation("content");
  if (!remote.length && !legacy.length) return null;
  return (
    <InfoPanel title={t("contextImport.footprints.remote.title")}>
      <p className="border-b border-line py-2.5 text-footnote text-tertiary">
        {t("contextImport.footprints.remote.hint")}
      </p>
      <ul className="divide-y divide-line">
        {[...remote, ...legacy].map((source) => (
          <li key={source.source_id} className="flex min-h-11 flex-wrap items-center gap-x-4 py-2 text-footnote">
            <span className="min-w-0 flex-1 wrap-anywhere">
              {t("contextImport.footprints.tree.sourceLabel", {
                agent: source.agent === "unknown" ? source.agent_folder : AGENT_NAMES[source.agent],
                device: source.device_name,
              })}
            </span>
            {legacy.includes(source) && <Tag>{t("contextImport.footprints.remote.legacy")}</Tag>}
            <span className="text-tertiary tabular-nums">
              {source.last_import_at
                ? t("contextImport.footprints.status.lastSynced", { time: momentText(source.last_import_at * 1000) })
                : t("contextImport.footprints.remote.never")}
            </span>
          </li>
        ))}
      </ul>
    </InfoPanel>
  );
}
