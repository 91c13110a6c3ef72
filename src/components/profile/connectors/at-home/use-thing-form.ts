import { useState } from "react";
import { spreadAddress } from "./spread-address.ts";
import { faultsOf, type FieldSpec } from "./thing-fields.tsx";

type Place = "host" | "port";

/** What is typed about a thing that has an address, and what is wrong with it. */
export function useThingForm<Name extends string>(
  fields: readonly FieldSpec<Name | Place>[],
  start: () => Record<Name | Place, string>,
) {
  const [values, setValues] = useState(start);
  const [faults, setFaults] = useState<(Name | Place)[]>([]);
  return {
    setFaults,
    change: (changes: Partial<typeof values>) => setValues((typed) => ({ ...typed, ...changes })),
    /** What was typed, with a whole address spread over its fields. Undefined when something has to be mended first. */
    whole: () => {
      const whole = spreadAddress(values);
      setValues(whole);
      const wrong = faultsOf(fields, whole);
      setFaults(wrong);
      return wrong.length === 0 ? whole : undefined;
    },
    /** For `ThingFields`. */
    shown: {
      fields,
      values,
      faults,
      onChange: (name: Name | Place, value: string) => setValues((typed) => ({ ...typed, [name]: value })),
    },
  };
}

/** A value that a device tells as it likes. */
export const asText = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : "";
