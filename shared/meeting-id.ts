// Ids travel as one path segment; "." and ".." would climb out of it.
const MEETING_ID = /^(?!\.{1,2}$)[^\s/\\\p{Cc}]{1,128}$/u;

/** The one spelling of a recording's id; undefined when the value is none. */
export function normalizeMeetingId(value: unknown): string | undefined {
  const id = typeof value === "string" ? value.trim() : "";
  return MEETING_ID.test(id) ? id : undefined;
}
