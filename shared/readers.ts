import { cut } from "./cut.ts";

/**
 * Small readers for data from outside: device, cloud, files, other windows, page and host.
 * A reader answers the value in its trusted form, or undefined when it can't be used. What has passed a reader
 * is plain trusted data; nothing deeper checks it again.
 */
export type Reader<T> = (value: unknown) => T | undefined;
export type ReadBy<R> = R extends Reader<infer T> ? T : never;

/** Text of at most `cap` characters; longer text is refused, not cut. */
export const text =
  (cap = 65_536): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= cap ? value : undefined;

/** Text that is only shown, and cut where it is too long for that. */
export const shownText =
  (most: number, cap = 1_000_000): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= cap ? cut(value, most) : undefined;

/** Text that holds something besides white space. */
export const filledText =
  (cap = 65_536): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= cap && value.trim() !== "" ? value : undefined;

/** Text that can be a key of a plain record: not "constructor", nor another name that each of them has by itself. */
export const keyText =
  (cap: number): Reader<string> =>
  (value) =>
    filledText(cap)(value) === undefined || (value as string) in {} ? undefined : (value as string);

export const matching =
  (pattern: RegExp, cap = 4096): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= cap && pattern.test(value) ? value : undefined;

export const flag: Reader<boolean> = (value) => (typeof value === "boolean" ? value : undefined);
export const finite: Reader<number> = (value) =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
/** A number that may have come as text: some services write long ones so. */
export const numeric: Reader<number> = (value) =>
  typeof value === "string" && /^-?\d{1,15}(\.\d{1,15})?$/.test(value) ? Number(value) : finite(value);
export const whole: Reader<number> = (value) => (Number.isSafeInteger(value) ? (value as number) : undefined);
export const count: Reader<number> = (value) =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined;

/** A whole number from `least` to `most`, both allowed. */
export const within =
  (least: number, most: number): Reader<number> =>
  (value) =>
    Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
      ? (value as number)
      : undefined;

/** A time in milliseconds since 1970 that a Date can hold. */
export const time: Reader<number> = (value) =>
  typeof value === "number" && value > 0 && value <= 8.64e15 ? value : undefined;

/** Takes the value as it came. For data that only passes through. */
export const anything: Reader<unknown> = (value) => value;

export const bytes =
  (cap: number): Reader<Uint8Array> =>
  (value) =>
    value instanceof Uint8Array && value.byteLength <= cap ? value : undefined;

export const constant =
  <const T extends string | number | boolean | null>(expected: T): Reader<T> =>
  (value) =>
    value === expected ? expected : undefined;

export const oneOf = <const Word extends string>(...words: Word[]): Reader<Word> => {
  const known = new Set<unknown>(words);
  return (value) => (known.has(value) ? (value as Word) : undefined);
};

/** One of the words; a word of a newer peer reads as "unknown". */
export const wordOf = <const Word extends string>(...words: Word[]): Reader<Word | "unknown"> => {
  const known = new Set<unknown>(words);
  return (value) => (known.has(value) ? (value as Word) : typeof value === "string" ? "unknown" : undefined);
};

export const either =
  <A, B>(first: Reader<A>, second: Reader<B>): Reader<A | B> =>
  (value) =>
    first(value) ?? second(value);

/** What can't be read becomes the fall-back, so the field is always there. */
export const or =
  <T, F>(reader: Reader<T>, fallback: F): Reader<T | F> =>
  (value) =>
    reader(value) ?? fallback;

export const nullable =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null ? null : reader(value);

/** Reads, then turns the result into another form; undefined refuses. */
export const mapped =
  <T, U>(reader: Reader<T>, change: (value: T) => U | undefined): Reader<U> =>
  (value) => {
    const read = reader(value);
    return read === undefined ? undefined : change(read);
  };

/** A list without the rows that can't be read, cut at `cap` rows. */
export const list =
  <T>(row: Reader<T>, cap = 10_000): Reader<T[]> =>
  (value) => {
    if (!Array.isArray(value)) return undefined;
    const rows: T[] = [];
    for (const item of value) {
      if (rows.length >= cap) break;
      const read = row(item);
      if (read !== undefined) rows.push(read);
    }
    return rows;
  };

/** Many services say null for an empty list. What is missing stays unreadable: it isn't known to be empty. */
export const listOrNull =
  <T>(row: Reader<T>, cap?: number): Reader<T[]> =>
  (value) =>
    value === null ? [] : list(row, cap)(value);

/** A list in which every row must be readable. */
export const wholeList =
  <T>(row: Reader<T>, cap = 10_000): Reader<T[]> =>
  (value) => {
    if (!Array.isArray(value) || value.length > cap) return undefined;
    const rows: T[] = [];
    for (const item of value) {
      const read = row(item);
      if (read === undefined) return undefined;
      rows.push(read);
    }
    return rows;
  };

export const wholeListOrNull =
  <T>(row: Reader<T>, cap?: number): Reader<T[]> =>
  (value) =>
    value === null ? [] : wholeList(row, cap)(value);

/** A record with free keys; entries that can't be read are left out. */
export const dictionary =
  <T>(entry: Reader<T>, cap = 10_000): Reader<Record<string, T>> =>
  (value) => {
    if (!isRecord(value)) return undefined;
    const entries: [string, T][] = [];
    for (const [key, item] of Object.entries(value)) {
      if (entries.length >= cap) break;
      const read = entry(item);
      if (read !== undefined) entries.push([key, read]);
    }
    // fromEntries defines own members, so a key such as "__proto__" stays plain data.
    return Object.fromEntries(entries);
  };

const FIELD = Symbol("field");
type Field<T, Optional extends boolean> = {
  readonly [FIELD]: { readonly reader: Reader<T>; readonly optional: Optional; readonly from: string | undefined };
};

/** May be absent. What can't be read counts as absent. */
export const optional = <T>(reader: Reader<T>, from?: string): Field<T, true> => ({
  [FIELD]: { reader, optional: true, from },
});

/** Stands under another name on the wire: `createdAt: from("created_at", time)`. */
export const from = <T>(name: string, reader: Reader<T>): Field<T, false> => ({
  [FIELD]: { reader, optional: false, from: name },
});

type Shape = Record<string, Reader<unknown> | Field<unknown, boolean>>;
type OptionalKeys<S> = { [K in keyof S]: S[K] extends Field<unknown, true> ? K : never }[keyof S];
type FieldValue<F> = F extends Field<infer T, boolean> ? T : F extends Reader<infer T> ? T : never;
type Flat<T> = { [K in keyof T]: T[K] };
export type RecordOf<S> = Flat<
  { [K in Exclude<keyof S, OptionalKeys<S>>]: FieldValue<S[K]> } & { [K in OptionalKeys<S>]?: FieldValue<S[K]> }
>;

const fieldsOf = (shape: Shape) =>
  Object.entries(shape).map(([name, field]) =>
    typeof field === "function"
      ? { name, wireName: name, reader: field, optional: false }
      : { name, wireName: field[FIELD].from ?? name, reader: field[FIELD].reader, optional: field[FIELD].optional },
  );

/** A record with these fields and no others. Refused when a field that isn't optional can't be read. */
export function record<S extends Shape>(shape: S): Reader<RecordOf<S>> {
  const fields = fieldsOf(shape);
  return (value) => {
    if (!isRecord(value)) return undefined;
    const result: Record<string, unknown> = {};
    for (const field of fields) {
      const read = Object.hasOwn(value, field.wireName) ? field.reader(value[field.wireName]) : field.reader(undefined);
      if (read !== undefined) result[field.name] = read;
      else if (!field.optional) return undefined;
    }
    return result as RecordOf<S>;
  };
}

/** Refuses a record in which one of these fields is there and isn't what it should be. */
export const sound =
  <T>(reader: Reader<T>, fields: Record<string, Reader<unknown>>): Reader<T> =>
  (value) =>
    isRecord(value) &&
    Object.entries(fields).every(([name, read]) => value[name] === undefined || read(value[name]) !== undefined)
      ? reader(value)
      : undefined;

/** The record as it came, other fields included; these fields can be trusted. It isn't copied unless one was mended. */
export function openRecord<S extends Shape>(shape: S): Reader<RecordOf<S> & Readonly<Record<string, unknown>>> {
  const fields = fieldsOf(shape);
  return (value) => {
    if (!isRecord(value)) return undefined;
    let mended: Record<string, unknown> | undefined;
    for (const { name, wireName, reader, optional } of fields) {
      const given = value[wireName];
      const read = reader(given);
      if (read === undefined && !optional) return undefined;
      if (read === given && name === wireName) continue;
      mended ??= { ...value };
      if (read === undefined) delete mended[name];
      else mended[name] = read;
    }
    return (mended ?? value) as RecordOf<S>;
  };
}

export type Place = Reader<unknown> | Field<unknown, boolean>;
export type PlacesOf<S extends readonly unknown[]> = S extends readonly [infer First, ...infer Rest]
  ? First extends Field<infer T, true>
    ? [value?: T | undefined, ...rest: PlacesOf<Rest>]
    : [value: FieldValue<First>, ...rest: PlacesOf<Rest>]
  : [];

/** A list with a fixed place for each value, always of full length; optional values may be missing. */
export function places<const S extends readonly Place[]>(...shape: S): Reader<PlacesOf<S>> {
  const fields = shape.map((field) =>
    typeof field === "function" ? { reader: field, optional: false } : field[FIELD],
  );
  return (value) => {
    if (!Array.isArray(value)) return undefined;
    const result: unknown[] = [];
    for (const [at, field] of fields.entries()) {
      const read = field.reader(value[at]);
      if (read === undefined && !field.optional) return undefined;
      result.push(read);
    }
    return result as PlacesOf<S>;
  };
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export const isOneOf = <Word extends string>(words: readonly Word[], value: unknown): value is Word =>
  (words as readonly unknown[]).includes(value);

/** A record with whatever is in it. */
export const plainRecord: Reader<Record<string, unknown>> = (value) => (isRecord(value) ? value : undefined);

/** Parses JSON text and reads it; damaged text reads as undefined. */
export function readJson<T>(json: string, reader: Reader<T>): T | undefined {
  try {
    return reader(JSON.parse(json));
  } catch {
    return undefined;
  }
}
