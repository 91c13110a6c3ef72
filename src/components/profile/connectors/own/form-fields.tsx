import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Field, fieldBox, Input } from "#src/components/ui/input.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { CustomConnectionFormState, FormFaultCode, OnFieldChange } from "#src/services/connectors/custom/form.ts";

/** The form, what is wrong in it, and the way to change it. */
export type FormProps = {
  form: CustomConnectionFormState;
  faults: Partial<Record<keyof CustomConnectionFormState, FormFaultCode>>;
  onChange: OnFieldChange;
};
type TextFieldName = {
  [Name in keyof CustomConnectionFormState]-?: CustomConnectionFormState[Name] extends string ? Name : never;
}[keyof CustomConnectionFormState];

type TextProps = FormProps & {
  name: Exclude<TextFieldName, "kind" | "method" | "auth_kind" | "risk_level">;
  label: string;
  note?: ReactNode;
  placeholder?: string;
  className?: string;
};

export function TextField({ form, faults, onChange, name, label, note, placeholder, className }: TextProps) {
  const { t } = useTranslation("connections");
  const fault = faults[name];
  return (
    <Field label={label} note={note} error={fault && t(`faults.${fault}`)} className={className}>
      {(control) => (
        <Input
          {...control}
          data-form-field={name}
          value={form[name]}
          placeholder={placeholder}
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => onChange(name, target.value)}
        />
      )}
    </Field>
  );
}

/** What is typed here is never shown again, and no browser offers to remember it. */
export function SecretField({ form, faults, onChange, name, label, note, placeholder }: TextProps) {
  const { t } = useTranslation("connections");
  const fault = faults[name];
  return (
    <Field
      label={label}
      note={note}
      error={fault && t(`faults.${fault === "required" && form.secret_configured ? "secretAgain" : fault}`)}
    >
      {(control) => (
        <Input
          {...control}
          type="password"
          data-form-field={name}
          value={form[name]}
          placeholder={placeholder}
          autoComplete="new-password"
          onChange={({ target }) => onChange(name, target.value)}
        />
      )}
    </Field>
  );
}

/** Text of several lines, such as JSON. It is read only when it is sent. */
export function AreaField({ form, faults, onChange, name, label, note, placeholder, className }: TextProps) {
  const { t } = useTranslation("connections");
  const fault = faults[name];
  return (
    <Field label={label} note={note} error={fault && t(`faults.${fault}`)}>
      {(control) => (
        <textarea
          {...control}
          data-form-field={name}
          value={form[name]}
          placeholder={placeholder}
          spellCheck={false}
          autoComplete="off"
          rows={4}
          className={cn(fieldBox, "h-auto min-h-24 resize-y py-2 font-mono text-footnote", className)}
          onChange={({ target }) => onChange(name, target.value)}
        />
      )}
    </Field>
  );
}

type ChoiceProps<Value extends string> = {
  label: string;
  value: Value;
  options: readonly { value: Value; label: string }[];
  onChoose: (value: Value) => void;
};
export const ChoiceField = <Value extends string>({ label, value, options, onChoose }: ChoiceProps<Value>) => (
  <div className="grid gap-1.5">
    <span aria-hidden className="text-footnote font-medium text-primary">
      {label}
    </span>
    <Select value={value} options={options} ariaLabel={label} className="[&_button]:h-10" onChange={onChoose} />
  </div>
);

export const FieldPair = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-2 items-start gap-4 max-md:grid-cols-1">{children}</div>
);
