import { finite, isRecord, mapped, optional, or, type Reader, shownText } from "#shared/readers.ts";

/** A number without its fraction, never below zero. */
export const truncatedCount: Reader<number> = mapped(finite, (value) => Math.max(0, Math.trunc(value)));

/** A number without its fraction, moved to the nearer end when it lies outside. */
export const clamped = (least: number, most: number): Reader<number> =>
  mapped(finite, (value) => Math.min(Math.max(Math.trunc(value), least), most));

/** Text that is cut rather than refused, never through a character. */
export const cutText = (most: number): Reader<string> => shownText(most, Infinity);

/** Text without the blanks around it, if anything is left. */
export const trimmedText =
  (most: number): Reader<string> =>
  (value) => {
    const text = typeof value === "string" ? value.trim() : "";
    return text !== "" && text.length <= most ? text : undefined;
  };

/** Anything else than a record reads as an empty one. */
export const recordOrEmpty: Reader<Record<string, unknown>> = (value) => (isRecord(value) ? value : {});

/** For the answer to a change: it has happened, even if the device says no more than yes. */
export const ifTold = <T>(reader: Reader<T>): Reader<T> => mapped(recordOrEmpty, reader);

export const isTrue: Reader<boolean> = (value) => value === true;

/** Some things are numbered, others named. */
export const numberOrName: Reader<number | string> = (value) =>
  typeof value === "number" || (typeof value === "string" && value !== "") ? value : undefined;

/** Cut text that is left out when nothing is in it. */
export const filledCut = (most: number): Reader<string> => mapped(cutText(most), (text) => text || undefined);

/** Cut text; empty when there is none. */
export const words = (most: number) => or(cutText(most), "");
/** Cut text; left out when there is none. */
export const maybe = (most: number) => optional(filledCut(most));

/** An id or a path. Too long, it is dropped whole: a cut one would lead to something else. */
export const filledWhole =
  (most: number): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= most ? value || undefined : undefined;

/** A number that is never below zero; what is none counts as zero. */
export const amount: Reader<number> = (value) => Math.max(0, finite(value) ?? 0);

/** Something that the device has numbered. */
export const numberedId: Reader<number> = (value) =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : undefined;

/** Rows of a record's list; a list that is missing or damaged is empty. */
export const rowsOf =
  <T>(name: string, row: Reader<T>, most: number): Reader<T[]> =>
  (value) => {
    const rows = isRecord(value) ? value[name] : undefined;
    return Array.isArray(rows) ? rows.slice(0, most).flatMap((one) => row(one) ?? []) : [];
  };

/** A page of a list. In all there are at least those that came, whatever the device says. */
export const withTotal = <Name extends string, Page extends { total: number } & Record<Name, readonly unknown[]>>(
  rows: Name,
  page: Reader<Page>,
): Reader<Page> =>
  mapped(page, (read) => (read.total < read[rows].length ? { ...read, total: read[rows].length } : read));

/** Checks what a caller gives before anything is sent. */
export function given<T>(reader: Reader<T>, value: unknown, refusal: string): T {
  const read = reader(value);
  if (read === undefined) throw new Error(refusal);
  return read;
}
