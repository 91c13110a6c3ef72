import { useId } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/connections.ts";

export type FieldSpec<Name extends string> = {
  name: Name;
  label: string;
  note?: string | undefined;
  /** Never shown, and never offered to be remembered. */
  isSecret?: boolean;
  isOptional?: boolean;
  isHalf?: boolean;
};

type Props<Name extends string> = {
  fields: readonly FieldSpec<Name>[];
  values: Readonly<Record<Name, string>>;
  /** Those that can't be used as they are. */
  faults: readonly Name[];
  isLocked: boolean;
  onChange: (name: Name, value: string) => void;
};

export const isPort = (text: string): boolean =>
  /^\d{1,5}$/.test(text.trim()) && Number(text) >= 1 && Number(text) <= 65_535;

/** What is missing in a form, or no port where one is meant. */
export const faultsOf = <Name extends string>(
  fields: readonly FieldSpec<Name>[],
  values: Readonly<Record<Name, string>>,
): Name[] =>
  fields
    .filter(({ name, isOptional }) => (name === "port" ? !isPort(values[name]) : !isOptional && !values[name].trim()))
    .map(({ name }) => name);

/** Where a thing at home is, and what it wants to hear. */
export function ThingFields<Name extends string>({ fields, values, faults, isLocked, onChange }: Props<Name>) {
  const { t } = useTranslation("connections");
  return (
    <div className="grid grid-cols-2 items-start gap-4">
      {fields.map(({ name, label, note, isSecret, isHalf }) => (
        <Field
          key={name}
          label={label}
          note={note}
          error={faults.includes(name) && t(name === "port" ? "atHome.faults.port" : "atHome.faults.missing")}
          className={cn(!isHalf && "col-span-2")}
        >
          {(control) => (
            <Input
              {...control}
              type={isSecret ? "password" : "text"}
              autoComplete={isSecret ? "new-password" : "off"}
              spellCheck={false}
              // Whoever sends the form with Enter stays in the field.
              readOnly={isLocked}
              value={values[name]}
              onChange={({ target }) => onChange(name, target.value)}
            />
          )}
        </Field>
      ))}
    </div>
  );
}

type PermissionRowProps = {
  title: string;
  description?: string | undefined;
  checked: boolean;
  disabled: boolean;
  loading: boolean;
  onChange: (checked: boolean) => void;
};

export function PermissionRow({ title, description, onChange, ...state }: PermissionRowProps) {
  const note = useId();
  return (
    <div className="flex min-h-12 items-center gap-4 border-b border-line py-2 last:border-b-0">
      <div className="min-w-0 flex-1">
        <p className="text-small text-primary">{title}</p>
        {description && (
          <p id={note} className="text-footnote text-tertiary">
            {description}
          </p>
        )}
      </div>
      <Switch {...state} ariaLabel={title} ariaDescribedBy={description && note} onCheckedChange={onChange} />
    </div>
  );
}
