import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { ToolDefinition } from "#src/services/connectors/custom/records.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";

const CONNECTOR_TOOL_COLLAPSE_LIMIT = 8;

/** What agents can do with the connection. */
export function ToolPreview({ tools, newNames }: { tools: readonly ToolDefinition[]; newNames: ReadonlySet<string> }) {
  const { t } = useTranslation("connections");
  const [isOpen, setOpen] = useState(false);
  if (!tools.length) return null;
  const hidden = tools.length - CONNECTOR_TOOL_COLLAPSE_LIMIT;
  return (
    <section aria-label={t("own.tools.title", { count: tools.length })}>
      <h3 className="mb-1 text-footnote font-medium">{t("own.tools.title", { count: tools.length })}</h3>
      <ul className="divide-y divide-line">
        {tools
          .slice(0, isOpen ? undefined : CONNECTOR_TOOL_COLLAPSE_LIMIT)
          .map(({ name, source, description, risk_level }) => (
            <li key={`${source} ${name}`} className="flex items-baseline gap-3 py-2 text-footnote">
              <div className="min-w-0 flex-1">
                <bdi className="block truncate font-mono">{redactConnectorSecretText(name)}</bdi>
                {description && (
                  <p className="line-clamp-2 text-tertiary wrap-anywhere">{redactConnectorSecretText(description)}</p>
                )}
              </div>
              {newNames.has(name) && <span className="text-success">{t("own.tools.new")}</span>}
              {risk_level && <span className="shrink-0 text-tertiary">{t(`own.risk.${risk_level}`)}</span>}
            </li>
          ))}
      </ul>
      {hidden > 0 && (
        <Button
          variant="link"
          size="auto"
          className="mt-1 text-footnote"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? t("own.tools.fewer") : t("own.tools.more", { count: hidden })}
        </Button>
      )}
    </section>
  );
}
