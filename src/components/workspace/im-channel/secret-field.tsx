import { Field, Input } from "#src/components/ui/input.tsx";

type SecretFieldProps = {
  label: string;
  value: string;
  placeholder?: string;
  error?: string | undefined;
  onChange: (value: string) => void;
};

/** A key that the user types. It stands only in the form's own state. */
export const SecretField = ({ label, value, placeholder, error, onChange }: SecretFieldProps) => (
  <Field label={label} error={error} className="mt-3">
    {(control) => (
      <Input
        {...control}
        type="password"
        value={value}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        onChange={({ target }) => onChange(target.value)}
      />
    )}
  </Field>
);
