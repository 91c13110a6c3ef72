import { useTranslation } from "#src/i18n/community.ts";
import { type OfficeAgentNames, useOfficeAgentCapabilityInventory } from "./inventory.ts";

/** Skills and connections of one agent, by name. */
export function OfficeAgentAbilities({ agentId }: { agentId: string }) {
  const { t } = useTranslation("community");
  const { skills, connectors } = useOfficeAgentCapabilityInventory(agentId);
  return (
    <dl className="flex min-h-24 flex-1 flex-col gap-5 overflow-y-auto px-7 pb-6">
      <OfficeAgentResourceRow label={t("office.window.skills")} {...skills} />
      <OfficeAgentResourceRow label={t("office.window.connectors")} {...connectors} />
    </dl>
  );
}

function OfficeAgentResourceRow({ label, names, status }: OfficeAgentNames & { label: string }) {
  const { t } = useTranslation("community");
  const notes = { loading: "office.window.loading", ready: "office.window.none", unavailable: "office.window.unknown" };
  return (
    <div>
      <dt className="mb-2 text-footnote text-tertiary">{label}</dt>
      {names.length === 0 && (
        <dd role="status" className="text-small text-secondary">
          {t(notes[status] as "office.window.none")}
        </dd>
      )}
      {names.length > 0 && (
        <dd className="flex flex-wrap gap-1.5">
          {names.map((name) => (
            <span key={name} dir="auto" className="max-w-full truncate rounded-chip bg-fill px-2.5 py-1 text-small">
              {name}
            </span>
          ))}
        </dd>
      )}
    </div>
  );
}
