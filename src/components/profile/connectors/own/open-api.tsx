import { useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Field, fieldBox } from "#src/components/ui/input.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  applyOpenAPIReimport,
  importOpenAPI,
  type OpenAPIImport,
  type OpenAPIReimportPreview,
  type OpenAPIRequest,
  previewOpenAPIReimport,
  rollbackOpenAPIReimport,
} from "#src/services/connectors/custom/cloud.ts";
import {
  applyOpenAPIImportDraft,
  openAPIEndpointId,
  openAPIEndpointIds,
  openAPIImportEndpoints,
} from "#src/services/connectors/custom/endpoints.ts";
import type { CustomConnectionFormState } from "#src/services/connectors/custom/form.ts";
import { PasteError, type PasteFault, requireNoCredentials, schemaIn } from "#src/services/connectors/custom/paste.ts";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";
import { SchemaFile } from "./schema-file.tsx";
import type { ConnectionForm } from "./use-connection-form.ts";

type Imported = {
  result: OpenAPIImport;
  selected: string[];
  request: OpenAPIRequest;
  preview?: OpenAPIReimportPreview;
};

const given = (value: string) => value.trim() || undefined;
const requestOf = (form: CustomConnectionFormState, schema: OpenAPIRequest): OpenAPIRequest => ({
  ...schema,
  name: given(form.name),
  base_url: given(form.base_url),
  auth_kind: form.auth_kind,
  auth_header_name: given(form.auth_header_name),
  risk_level: form.risk_level,
});

/** Reads descriptions of an API into the form, with a choice of their addresses. */
export function useOpenAPI(
  editor: ConnectionForm,
  saved: CustomConnection | undefined,
  onUpdated: (connection: CustomConnection) => void,
) {
  const { form, onChange } = editor;
  const [imported, setImported] = useState<Imported>();
  const [isBusy, setBusy] = useState(false);
  const [fault, setFault] = useState<PasteFault>();
  const running = useRef(false);

  const run = async (work: () => Promise<void>): Promise<PasteFault | undefined> => {
    if (running.current) return undefined;
    running.current = true;
    setBusy(true);
    setFault(undefined);
    try {
      await work();
      return undefined;
    } catch (error) {
      console.warn("[connectors] a description of an API couldn't be used:", (error as Error).name);
      const code = error instanceof PasteError ? error.code : "parse_failed";
      setFault(code);
      return code;
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  const read = (bring: () => Promise<OpenAPIRequest>) =>
    run(async () => {
      const schema = await bring();
      requireNoCredentials(schema.schema_content ?? "");
      const request = requestOf(form, schema);
      setImported(undefined);
      const preview = saved ? await previewOpenAPIReimport(saved.id, request) : undefined;
      const result = preview?.draft ?? (await importOpenAPI(request));
      const selected = openAPIEndpointIds(result);
      applyOpenAPIImportDraft(result, onChange, selected);
      setImported({ result, selected, request, ...(preview && { preview }) });
    });
  const toggle = (id: string) => {
    if (!imported) return;
    const { selected, result } = imported;
    const next = selected.includes(id) ? selected.filter((one) => one !== id) : [...selected, id];
    // Without a single address there is no connection.
    if (!next.length) return;
    applyOpenAPIImportDraft(result, onChange, next);
    setImported({ ...imported, selected: next });
  };
  const apply = () =>
    run(async () => {
      if (!saved || !imported?.preview) return;
      const { request, selected, preview } = imported;
      const answer = await applyOpenAPIReimport(saved.id, {
        ...request,
        selected_endpoint_ids: selected,
        accept_conflicts: preview.conflict_count > 0,
      });
      onUpdated(answer.connection);
      const { preview: next } = answer;
      setImported(next && { ...imported, preview: next, result: next.draft ?? imported.result });
    });
  const rollBack = () =>
    run(async () => {
      const known = imported?.preview?.rollback_preview.endpoints ?? [];
      if (!saved || !known.length) return;
      onUpdated(await rollbackOpenAPIReimport(saved.id, known));
      setImported(undefined);
    });
  return { imported, isBusy, fault, read, toggle, apply, rollBack };
}

/** The way to take over what an API has got since. */
export function NewerDescription({ api }: { api: ReturnType<typeof useOpenAPI> }) {
  const { t } = useTranslation("connections");
  const [isOpen, setOpen] = useState(false);
  const [text, setText] = useState("");
  if (!isOpen) {
    return (
      <Button variant="link" size="auto" className="justify-self-start text-footnote" onClick={() => setOpen(true)}>
        {t("own.api.newer")}
      </Button>
    );
  }
  const schema = schemaIn(text) ?? { schema_url: text.trim() };
  return (
    <>
      <Field label={t("own.api.paste")} error={api.fault && t(`own.start.fault.${api.fault}`)}>
        {(control) => (
          <textarea
            {...control}
            rows={3}
            value={text}
            spellCheck={false}
            autoComplete="off"
            className={cn(fieldBox, "h-auto min-h-20 resize-y py-2 font-mono text-footnote")}
            onChange={({ target }) => setText(target.value)}
          />
        )}
      </Field>
      <div className="flex gap-2">
        <Button
          variant="outline"
          size="sm"
          busy={api.isBusy}
          disabled={!text.trim()}
          onClick={() => void api.read(async () => schema)}
        >
          {t("own.start.read")}
        </Button>
        <SchemaFile disabled={api.isBusy} onChoose={(bring) => void api.read(bring)} />
      </div>
    </>
  );
}

const MOST_ROWS = 50;

/** The addresses that a description has, each of which becomes a tool. */
export function ImportedEndpoints({ api, isSaved }: { api: ReturnType<typeof useOpenAPI>; isSaved: boolean }) {
  const { t } = useTranslation("connections");
  const [isLong, setLong] = useState(false);
  const { imported, isBusy, fault, toggle, apply, rollBack } = api;
  if (!imported) return null;
  const all = openAPIImportEndpoints(imported.result);
  const { preview } = imported;
  return (
    <section className="grid gap-2" aria-label={t("own.api.choose")}>
      <h3 className="text-footnote font-medium">
        {t("own.api.chosen", { chosen: imported.selected.length, count: all.length })}
      </h3>
      <ul className="grid max-h-72 gap-0.5 overflow-y-auto rounded-card border border-line-strong p-2">
        {all.slice(0, isLong ? undefined : MOST_ROWS).map((endpoint, at) => {
          const id = openAPIEndpointId(endpoint, at);
          const label = endpoint.name || endpoint.tool_name || endpoint.id || endpoint.endpoint_path;
          return (
            <li key={id}>
              <label className="flex items-center gap-2.5 rounded-control px-1.5 py-1 text-footnote hover:bg-fill">
                <Checkbox checked={imported.selected.includes(id)} onCheckedChange={() => toggle(id)} />
                <bdi className="min-w-0 flex-1 truncate">{label}</bdi>
                <bdi className="max-w-1/2 truncate font-mono text-caption text-tertiary">
                  {endpoint.method} {endpoint.endpoint_path}
                </bdi>
              </label>
            </li>
          );
        })}
      </ul>
      {!isLong && all.length > MOST_ROWS && (
        <Button variant="link" size="auto" className="justify-self-start text-footnote" onClick={() => setLong(true)}>
          {t("own.endpoints.all", { count: all.length })}
        </Button>
      )}
      {fault && (
        <p role="alert" className="text-footnote text-error">
          {t("own.api.failed")}
        </p>
      )}
      {isSaved && preview && (
        <div className="flex flex-wrap items-center gap-3 text-footnote text-secondary">
          <span className="flex-1">
            {t("own.api.diff", {
              added: preview.diff.added.length,
              removed: preview.diff.removed.length,
              changed: preview.diff.changed.length,
            })}
          </span>
          {preview.rollback_preview.endpoints.length > 0 && (
            <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void rollBack()}>
              {t("own.api.back")}
            </Button>
          )}
          <Button variant="outline" size="sm" busy={isBusy} onClick={() => void apply()}>
            {t("own.api.apply")}
          </Button>
        </div>
      )}
    </section>
  );
}
