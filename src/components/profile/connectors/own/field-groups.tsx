import { type ComponentProps, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  applyEndpointToForm,
  clearEndpointInForm,
  endpointFromForm,
  endpointIdentity,
  idempotencyText,
  parseEndpointList,
  parseIdempotencyControls,
  parseOptionalRecord,
  parseRateLimitControls,
  rateLimitText,
  withEndpoint,
  withoutEndpoint,
} from "#src/services/connectors/custom/endpoints.ts";
import { jsonText } from "#src/services/connectors/custom/form.ts";
import { variablesOf } from "#src/services/connectors/custom/payload.ts";
import {
  type CustomConnectionAuthKind,
  type CustomEndpoint,
  METHODS,
} from "#src/services/connectors/custom/records.ts";
import { AreaField, ChoiceField, FieldPair, type FormProps, SecretField, TextField } from "./form-fields.tsx";

const TRANSPORTS = [
  { value: "streamable_http", label: "Streamable HTTP" },
  { value: "sse", label: "SSE" },
  { value: "stdio", label: "stdio" },
];
const EXAMPLES: Record<string, string> = {
  stdio: '{ "command": "npx", "args": ["-y", "notes-server"], "env_keys": ["HOME"] }',
  local_desktop: '{ "allowed_hosts": ["127.0.0.1"] }',
};

export function MCPFields(props: FormProps) {
  const { t } = useTranslation("connections");
  const { form, onChange } = props;
  const example = EXAMPLES[form.transport];
  return (
    <>
      <ChoiceField
        label={t("own.form.transport")}
        value={form.transport}
        options={[...TRANSPORTS, { value: "local_desktop", label: t("own.form.localDesktop") }]}
        onChoose={(value) => onChange("transport", value)}
      />
      {form.transport !== "stdio" && (
        <TextField {...props} name="url" label={t("own.form.mcpUrl")} placeholder="https://example.com/mcp" />
      )}
      {example !== undefined && (
        <AreaField
          {...props}
          name="bridge_config_json"
          label={t("own.form.bridgeConfig")}
          note={form.transport === "stdio" && t("own.form.bridgeNote")}
          placeholder={example}
        />
      )}
    </>
  );
}

/** One of the secrets that the form keeps together. */
const SecretInput = ({ secret, ...props }: ComponentProps<typeof Input> & { secret: unknown }) => (
  <Input
    {...props}
    type="password"
    data-form-field="auth_headers_json"
    value={typeof secret === "string" ? secret : ""}
    autoComplete="new-password"
  />
);

/** A program signs in by its variables. */
function VariableFields({ form, faults, onChange }: FormProps) {
  const { t } = useTranslation("connections");
  const names = variablesOf(form);
  const values = parseOptionalRecord(form.auth_headers_json) ?? {};
  const fault = faults.auth_headers_json;
  if (!names.length) return null;
  return (
    <div className="grid gap-4">
      {names.map((name) => {
        const value = values[name];
        return (
          <Field
            key={name}
            label={name}
            note={form.secret_configured ? t("own.form.secretKept") : undefined}
            error={fault && !value && t(`faults.${fault === "required" ? "secretAgain" : fault}`)}
          >
            {(control) => (
              <SecretInput
                {...control}
                secret={value}
                onChange={({ target }) => onChange("auth_headers_json", jsonText({ ...values, [name]: target.value }))}
              />
            )}
          </Field>
        );
      })}
      <p className="text-footnote text-secondary">{t("own.form.variablesNote")}</p>
    </div>
  );
}

/** Some servers want more than one credential. */
function FurtherHeaders({ form, faults, onChange }: FormProps) {
  const { t } = useTranslation("connections");
  const all = Object.entries(parseOptionalRecord(form.auth_headers_json) ?? {});
  const write = (next: typeof all) => onChange("auth_headers_json", jsonText(Object.fromEntries(next)));
  const fault = faults.auth_headers_json;
  return (
    <>
      {all.map(([name, value], at) =>
        name === form.auth_header_name ? null : (
          <FieldPair key={at}>
            <Field label={t("own.form.header")}>
              {(control) => (
                <Input
                  {...control}
                  value={name}
                  spellCheck={false}
                  autoComplete="off"
                  onChange={({ target }) => write(all.with(at, [target.value, value]))}
                />
              )}
            </Field>
            <Field
              label={t("own.form.headerValue")}
              error={
                fault && !value && t(`faults.${fault === "required" && form.secret_configured ? "secretAgain" : fault}`)
              }
            >
              {(control) => (
                <SecretInput
                  {...control}
                  secret={value}
                  onChange={({ target }) => write(all.with(at, [name, target.value]))}
                />
              )}
            </Field>
          </FieldPair>
        ),
      )}
      {form.auth_header_name && !all.some(([name]) => !name) && (
        <Button
          variant="link"
          size="auto"
          className="justify-self-start text-footnote"
          onClick={() => write([...all, ["", ""]])}
        >
          {t("own.form.addHeader")}
        </Button>
      )}
    </>
  );
}

const DEVICE_AUTH: CustomConnectionAuthKind[] = ["none", "bearer", "basic", "header"];

/** How the connection signs in. What is stored already is only ever replaced. */
export function SignInFields(props: FormProps) {
  const { t } = useTranslation("connections");
  const { form, onChange } = props;
  if (form.kind === "custom_mcp" && form.transport === "stdio") return <VariableFields {...props} />;
  const { auth_kind: kind } = form;
  const kinds = DEVICE_AUTH.includes(kind) ? DEVICE_AUTH : [...DEVICE_AUTH, kind];
  const note = form.secret_configured ? t("own.form.secretKept") : undefined;
  return (
    <>
      <ChoiceField
        label={t("own.form.auth")}
        value={kind}
        options={kinds.map((value) => ({ value, label: t(`own.auth.${value}`) }))}
        onChoose={(value) => onChange("auth_kind", value)}
      />
      {kind === "basic" && (
        <FieldPair>
          <TextField {...props} name="auth_username" label={t("own.form.username")} />
          <SecretField {...props} name="secret" label={t("own.form.password")} note={note} />
        </FieldPair>
      )}
      {kind === "bearer" && <SecretField {...props} name="secret" label={t("own.form.token")} note={note} />}
      {kind === "header" && (
        <>
          <FieldPair>
            <TextField
              {...props}
              name="auth_header_name"
              label={t("own.form.header")}
              placeholder="X-Api-Key"
              onChange={(field, value) => {
                // Under its old name it would stand there as another one.
                const { [form.auth_header_name]: _before, ...others } =
                  parseOptionalRecord(form.auth_headers_json) ?? {};
                onChange("auth_headers_json", jsonText(others));
                onChange(field, value);
              }}
            />
            <SecretField {...props} name="secret" label={t("own.form.headerValue")} note={note} />
          </FieldPair>
          <FurtherHeaders {...props} />
        </>
      )}
    </>
  );
}

/** While addresses are chosen from a description, they stand there and nowhere else. */
export function APIFields({ isImporting = false, ...props }: FormProps & { isImporting?: boolean }) {
  const { t } = useTranslation("connections");
  const { form, onChange } = props;
  return (
    <>
      <TextField {...props} name="base_url" label={t("own.form.baseUrl")} placeholder="https://api.example.com" />
      <FieldPair>
        <ChoiceField
          label={t("own.form.method")}
          value={form.method}
          options={METHODS.map((value) => ({ value, label: value }))}
          onChoose={(value) => onChange("method", value)}
        />
        <TextField {...props} name="endpoint_path" label={t("own.form.path")} placeholder="/" />
      </FieldPair>
      <FieldPair>
        <TextField {...props} name="tool_name" label={t("own.form.toolName")} placeholder="list_plants" />
        <ChoiceField
          label={t("own.form.risk")}
          value={form.risk_level}
          options={(["read", "write", "destructive"] as const).map((value) => ({
            value,
            label: t(`own.risk.${value}`),
          }))}
          onChoose={(value) => onChange("risk_level", value)}
        />
      </FieldPair>
      <TextField {...props} name="description" label={t("own.form.description")} />
      {!isImporting && <EndpointList {...props} />}
    </>
  );
}

const MOST_ROWS = 50;

/** Further addresses of the same API, each a tool of its own. */
function EndpointList({ form, faults, onChange }: FormProps) {
  const { t } = useTranslation("connections");
  const [isLong, setLong] = useState(false);
  const { endpoints, error } = parseEndpointList(form.endpoints_json);
  const current = endpointFromForm(form);
  const write = (next: string | undefined) => next !== undefined && onChange("endpoints_json", next);
  const look = (endpoint: CustomEndpoint) => {
    applyEndpointToForm(endpoint, onChange);
    // Whoever looks at an address changes nothing of it.
    onChange("endpoints_json", form.endpoints_json);
  };
  const remove = (endpoint: CustomEndpoint) => {
    write(withoutEndpoint(form.endpoints_json, endpoint));
    if (current && endpointIdentity(current) === endpointIdentity(endpoint)) clearEndpointInForm(onChange);
  };
  if (!endpoints.length && !error) {
    return (
      <Button
        variant="link"
        size="auto"
        className="justify-self-start text-footnote"
        disabled={!current}
        onClick={() => current && write(withEndpoint(form.endpoints_json, current))}
      >
        {t("own.endpoints.add")}
      </Button>
    );
  }
  return (
    <section className="grid gap-2" aria-label={t("own.endpoints.title", { count: endpoints.length })}>
      <div className="flex items-baseline justify-between gap-4">
        <h3 className="text-footnote font-medium">{t("own.endpoints.title", { count: endpoints.length })}</h3>
        <Button
          variant="link"
          size="auto"
          className="text-footnote"
          disabled={!current || !!error}
          onClick={() => current && write(withEndpoint(form.endpoints_json, current))}
        >
          {t("own.endpoints.addCurrent")}
        </Button>
      </div>
      {error && (
        <AreaField
          form={form}
          faults={{ ...faults, endpoints_json: "notAList" }}
          onChange={onChange}
          name="endpoints_json"
          label={t("own.endpoints.text")}
        />
      )}
      <ul className="divide-y divide-line rounded-card border border-line-strong">
        {endpoints.slice(0, isLong ? undefined : MOST_ROWS).map((endpoint) => (
          <li key={endpointIdentity(endpoint)} className="flex items-center gap-3 px-3 py-1.5 text-footnote">
            <button
              type="button"
              className="flex min-w-0 flex-1 cursor-pointer items-baseline gap-2 rounded-sm text-left"
              onClick={() => look(endpoint)}
            >
              <span className="w-14 shrink-0 font-mono text-caption text-tertiary">{endpoint.method}</span>
              <bdi className="min-w-0 truncate">{endpoint.tool_name ?? endpoint.endpoint_path}</bdi>
              <bdi className="min-w-0 flex-1 truncate font-mono text-caption text-tertiary">
                {endpoint.endpoint_path}
              </bdi>
            </button>
            <Button
              variant="ghost"
              size="sm"
              disabled={!!error}
              aria-label={t("own.endpoints.removeNamed", { name: endpoint.tool_name ?? endpoint.endpoint_path })}
              onClick={() => remove(endpoint)}
            >
              {t("own.endpoints.remove")}
            </Button>
          </li>
        ))}
      </ul>
      {!isLong && endpoints.length > MOST_ROWS && (
        <Button variant="link" size="auto" className="justify-self-start text-footnote" onClick={() => setLong(true)}>
          {t("own.endpoints.all", { count: endpoints.length })}
        </Button>
      )}
    </section>
  );
}

const FURTHER = [
  "request_headers_json",
  "request_schema_json",
  "request_mapping_json",
  "response_mapping_json",
  "error_mapping_json",
  "pagination_json",
] as const;

const USUAL = parseIdempotencyControls("");

type UsualFieldProps = { label: string; usual: string; value: string; onType: (value: string) => void };

/** Empty means the usual. What is being typed stands there as it was typed, also while it is the usual or ends in a space. */
function UsualField({ label, usual, value, onType }: UsualFieldProps) {
  const [typed, setTyped] = useState("");
  const given = value === usual ? "" : value;
  return (
    <Field label={label}>
      {(control) => (
        <Input
          {...control}
          value={(typed.trim() || usual) === value ? typed : given}
          placeholder={usual}
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => {
            setTyped(target.value);
            onType(target.value);
          }}
        />
      )}
    </Field>
  );
}

/** A call that may go twice is done once: it has an ID, by which the service knows it again. */
function RepeatFields({ form, onChange }: FormProps) {
  const { t } = useTranslation("connections");
  const once = parseIdempotencyControls(form.idempotency_json);
  const change = (next: Partial<typeof once>) => onChange("idempotency_json", idempotencyText({ ...once, ...next }));
  const checkbox = (name: "enabled" | "autoGenerate", label: string) => (
    <label className="flex items-center gap-2.5 text-small">
      <Checkbox checked={once[name]} onCheckedChange={(isOn) => change({ [name]: isOn === true })} />
      {label}
    </label>
  );
  const field = (name: "headerName" | "argumentKey", label: string) => (
    <UsualField label={label} usual={USUAL[name]} value={once[name]} onType={(value) => change({ [name]: value })} />
  );
  return (
    <>
      {checkbox("enabled", t("own.form.once"))}
      {once.enabled && (
        <>
          <FieldPair>
            {field("headerName", t("own.form.header"))}
            {field("argumentKey", t("own.form.onceInput"))}
          </FieldPair>
          {checkbox("autoGenerate", t("own.form.onceAuto"))}
        </>
      )}
    </>
  );
}

/** What few connections need. */
export function FurtherFields(props: FormProps) {
  const { t } = useTranslation("connections");
  const { form, faults, onChange } = props;
  const [isOpen, setOpen] = useState(false);
  const isApi = form.kind === "custom_api";
  const hasFault = [...FURTHER, "timeout_ms", "retry_count"].some((name) => name in faults);
  if (!isOpen && !hasFault) {
    return (
      <Button variant="link" size="auto" className="justify-self-start text-footnote" onClick={() => setOpen(true)}>
        {t("own.form.further")}
      </Button>
    );
  }
  return (
    <>
      <FieldPair>
        <TextField {...props} name="timeout_ms" label={t("own.form.timeout")} />
        <TextField {...props} name="retry_count" label={t("own.form.retries")} />
      </FieldPair>
      {(isApi ? FURTHER : FURTHER.slice(0, 1)).map((name) => (
        <AreaField key={name} {...props} name={name} label={t(`own.form.${name}`)} />
      ))}
      {isApi && (
        <>
          <TextField
            form={{ ...form, rate_limit_json: parseRateLimitControls(form.rate_limit_json) }}
            faults={faults}
            onChange={(_field, value) => onChange("rate_limit_json", rateLimitText(String(value)))}
            name="rate_limit_json"
            label={t("own.form.interval")}
          />
          <RepeatFields {...props} />
        </>
      )}
    </>
  );
}
