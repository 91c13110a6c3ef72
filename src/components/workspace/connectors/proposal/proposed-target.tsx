import { useRef } from "react";
import { Visible } from "#src/components/profile/connectors/own/visible.tsx";
import { useToBeRead } from "#src/components/ui/agreeing/to-be-read.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { parseEndpointList } from "#src/services/connectors/custom/endpoints.ts";
import type { CustomConnectionFormState } from "#src/services/connectors/custom/form.ts";
import { programOf, startsProgram } from "#src/services/connectors/custom/payload.ts";

function wordsOf(form: CustomConnectionFormState): string[] {
  try {
    const { command, args } = programOf(form);
    return [command, ...args];
  } catch {
    // The form says what is wrong with it.
    return [form.bridge_config_json];
  }
}

/** Everything that a proposed connection would reach or start, as it is. */
export function ProposedTarget({ form }: { form: CustomConnectionFormState }) {
  const { t } = useTranslation("connections");
  const view = useRef<HTMLDListElement>(null);
  useToBeRead(view);
  const isProgram = startsProgram(form);
  const { endpoints } = parseEndpointList(form.endpoints_json);
  const calls = endpoints.length ? endpoints : [{ method: form.method, endpoint_path: form.endpoint_path }];
  const lines = calls.map(({ method, endpoint_path: path }) => `${method ?? "GET"} ${path}`);
  const targets = isProgram ? wordsOf(form) : [form.kind === "custom_mcp" ? form.url : form.base_url];
  return (
    <dl
      ref={view}
      className="grid max-h-45 gap-1 overflow-y-auto rounded-control bg-code px-3 py-2 font-mono text-footnote text-primary"
    >
      <dt className="sr-only">{isProgram ? t("proposal.program") : t("own.form.baseUrl")}</dt>
      <dd className="flex flex-wrap gap-x-2">
        {targets.map((text, at) => (
          <Visible key={at} text={text} strong={isProgram && at === 0} />
        ))}
      </dd>
      {form.kind === "custom_api" && (
        <>
          <dt className="sr-only">{t("own.api.choose")}</dt>
          {lines.map((line, at) => (
            <dd key={at} className="text-secondary">
              <Visible text={line} />
            </dd>
          ))}
        </>
      )}
    </dl>
  );
}
