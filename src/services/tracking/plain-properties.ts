/** Ids, versions and words of the program; no name, address or sentence looks like one. */
const PLAIN = /^[A-Za-z0-9][\w.:-]{0,127}$/;

/** What may be said of an event: numbers, switches and plain words. */
export const plainProperties = (properties: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(properties).filter(([, value]) =>
      typeof value === "string" ? PLAIN.test(value) : typeof value === "boolean" || Number.isFinite(value),
    ),
  );
