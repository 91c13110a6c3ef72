import { trackEvent } from "#src/services/tracking/index.ts";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Field, fieldBox, Input } from "#src/components/ui/input.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  type ConnectionTemplate,
  type OpenAPIRequest,
  listCustomConnectionTemplates,
  resolveCustomConnectionTemplate,
} from "#src/services/connectors/custom/cloud.ts";
import { type CustomConnectionDraft, customConnectionDraftToForm } from "#src/services/connectors/custom/form.ts";
import {
  isCurlCommand,
  parsePasted,
  PasteError,
  type PasteFault,
  schemaIn,
} from "#src/services/connectors/custom/paste.ts";
import type { CustomKind } from "#src/services/connectors/custom/records.ts";
import { captureCustomMCPDevice } from "#src/stores/connectors/custom/device.ts";
import { credentialLikeKey, templateVariableContainsCredential } from "#src/utils/connectors/credentials.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { usePastedServers } from "./pasted-servers.ts";
import { SchemaFile } from "./schema-file.tsx";
import type { ConnectionForm } from "./use-connection-form.ts";

const MOST_VARIABLE_BYTES = 4096;
const MOST_BYTES = 16_384;
const bytesOf = (text: string) => new TextEncoder().encode(text).length;

type Fault = "too_large" | "contains_credentials" | "template_resolve_failed" | "unsupported" | "parse_failed";
type Props = {
  kind: CustomKind;
  fill: ConnectionForm["fill"];
  /** Takes a description of an API, and answers what was wrong with it. */
  importSchema: (bring: () => Promise<OpenAPIRequest>) => Promise<PasteFault | undefined>;
};

/** Ways to fill the form: a template, or what was copied somewhere. */
export function StartingPoints({ kind, fill, importSchema }: Props) {
  const { t } = useTranslation("connections");
  const templates = useLoaded(`connection templates ${kind}`, () => listCustomConnectionTemplates(kind));
  const [template, setTemplate] = useState<ConnectionTemplate>();
  const [variables, setVariables] = useState<Readonly<Record<string, string>>>({});
  const [pasted, setPasted] = useState("");
  const candidates = usePastedServers(({ left }) => left).filter((draft) => draft.kind === kind);
  const [fault, setFault] = useState<Fault>();
  const [note, setNote] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  // What was asked for before the newest press comes too late.
  const [pressed] = useState(() => newestQuestion(setBusy));

  const trackDraft = (source: "template" | "paste", format: string, more: object = {}) =>
    trackEvent("connector", "draft_parse_completed", {
      kind,
      source,
      input_format: format,
      outcome: "success",
      ...more,
    });
  const work = (bring: (isNewest: () => boolean) => Promise<void>, otherwise: Fault) =>
    pressed.ask(async (isNewest) => {
      setFault(undefined);
      setNote(undefined);
      try {
        await bring(isNewest);
      } catch (error) {
        const code = error instanceof PasteError ? error.code : otherwise;
        const [source, format] =
          otherwise === "template_resolve_failed"
            ? (["template", "template_variables"] as const)
            : (["paste", "unknown"] as const);
        trackDraft(source, format, { outcome: "failure", error_code: code });
        if (isNewest()) setFault(code);
      }
    });
  const take = (draft: CustomConnectionDraft) => {
    fill(customConnectionDraftToForm(draft));
    usePastedServers.setState({ taken: draft });
  };
  const choose = (id: string) => {
    pressed.drop();
    const chosen = templates.value?.find((one) => one.id === id);
    if (chosen) {
      const { id: template_id, version: template_version } = chosen;
      trackEvent("connector", "template_selected", { kind, source: "connector_page", template_id, template_version });
    }
    const texts = (chosen?.variables ?? []).map(({ key, default: text = "" }) => ({
      key,
      text: bytesOf(text) <= MOST_VARIABLE_BYTES ? text : "",
    }));
    const isFitting = texts.reduce((sum, { text }) => sum + bytesOf(text), 0) <= MOST_BYTES;
    setTemplate(chosen);
    setVariables(Object.fromEntries(texts.map(({ key, text }) => [key, isFitting ? text : ""])));
    setFault(undefined);
  };
  const change = (key: string, value: string) => {
    const total = Object.entries({ ...variables, [key]: value }).reduce((sum, [, text]) => sum + bytesOf(text), 0);
    const isTooLarge = bytesOf(value) > MOST_VARIABLE_BYTES || total > MOST_BYTES;
    setVariables({ ...variables, [key]: isTooLarge ? "" : value });
    setFault(isTooLarge ? "too_large" : undefined);
  };
  const fillTemplate = () => {
    if (!template || isBusy) return;
    const secret = Object.entries(variables).filter(
      ([key, value]) => value && (credentialLikeKey(key) || templateVariableContainsCredential(value)),
    );
    if (secret.length) {
      setVariables({ ...variables, ...Object.fromEntries(secret.map(([key]) => [key, ""])) });
      trackDraft("template", "template_variables", { outcome: "failure", error_code: "contains_credentials" });
      return setFault("contains_credentials");
    }
    void work(async (isNewest) => {
      const draft = await resolveCustomConnectionTemplate(template, variables, captureCustomMCPDevice()?.deviceSn);
      trackDraft("template", "template_variables");
      if (isNewest()) take(draft);
    }, "template_resolve_failed");
  };
  const importFrom = async (bring: () => Promise<OpenAPIRequest>) => {
    const wrong = await importSchema(bring);
    if (wrong) throw new PasteError(wrong);
    trackDraft("paste", "openapi");
    setPasted("");
  };
  const parse = () =>
    void work(async () => {
      const text = pasted;
      const schema = kind === "custom_api" && !isCurlCommand(text) ? schemaIn(text) : undefined;
      if (schema) return importFrom(async () => schema);
      const { candidates: found, format, credentialRemoved } = parsePasted(text, kind);
      const items = found.length > 1 ? "multiple" : "one";
      trackDraft("paste", format, { item_count_bucket: items, credential_removed: credentialRemoved });
      setPasted("");
      if (credentialRemoved) setNote(t("own.start.withoutSecret"));
      const [only, ...others] = found;
      if (only && !others.length) take(only);
      else usePastedServers.setState({ left: found });
    }, "parse_failed");

  return (
    <section className="grid gap-4 rounded-card bg-fill/60 p-4">
      {!!templates.value?.length && (
        <div className="grid gap-3">
          <div className="flex items-center gap-3">
            <Select
              value={template?.id ?? ""}
              ariaLabel={t("own.start.template")}
              options={[
                { value: "", label: t("own.start.noTemplate") },
                ...templates.value.map(({ id, name }) => ({ value: id, label: name })),
              ]}
              onChange={choose}
            />
            {template && (
              <Button variant="outline" size="sm" busy={isBusy} onClick={fillTemplate}>
                {t("own.start.use")}
              </Button>
            )}
          </div>
          {template?.variables.map(({ key, label }) => (
            <Field key={key} label={label ?? key}>
              {(control) => (
                <Input
                  {...control}
                  compact
                  value={variables[key] ?? ""}
                  onChange={({ target }) => change(key, target.value)}
                />
              )}
            </Field>
          ))}
        </div>
      )}
      <Field label={t(`own.start.paste.${kind}`)} error={fault && t(`own.start.fault.${fault}`)} note={note}>
        {(control) => (
          <textarea
            {...control}
            rows={2}
            value={pasted}
            spellCheck={false}
            autoComplete="off"
            className={cn(fieldBox, "h-auto min-h-16 resize-y py-2 font-mono text-footnote")}
            onChange={({ target }) => setPasted(target.value)}
          />
        )}
      </Field>
      <div className="flex gap-2 empty:hidden">
        {pasted.trim() && (
          <Button variant="outline" size="sm" busy={isBusy} onClick={parse}>
            {t("own.start.read")}
          </Button>
        )}
        {kind === "custom_api" && (
          <SchemaFile disabled={isBusy} onChoose={(bring) => void work(() => importFrom(bring), "parse_failed")} />
        )}
      </div>
      {candidates.length > 0 && (
        <section className="grid gap-2" aria-label={t("own.start.several")}>
          <h3 role="status" className="text-footnote font-medium">
            {t("own.start.several")}
          </h3>
          <ul className="flex flex-wrap gap-2">
            {candidates.map((draft, at) => (
              <li key={at}>
                <Button variant="outline" size="sm" onClick={() => take(draft)}>
                  <bdi>{draft.name}</bdi>
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
    </section>
  );
}
