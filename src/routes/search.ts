/**
 * Search parameters are plain text in the address, so ids such as "007" or "1e5" come back as they were written.
 * "true" and "false" are flags; lists and records stand as JSON. Numbers come back as text: their route reads them.
 */
function readValue(text: string): unknown {
  if (text === "true" || text === "false") return text === "true";
  if (!/^["[{]/.test(text)) return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

const writeValue = (value: unknown): string =>
  typeof value === "string" && readValue(value) === value ? value : JSON.stringify(value);

export function parseSearch(search: string): Record<string, unknown> {
  return Object.fromEntries([...new URLSearchParams(search)].map(([name, text]) => [name, readValue(text)]));
}

export function stringifySearch(search: Record<string, unknown>): string {
  const given = Object.entries(search).filter(([, value]) => value !== undefined);
  const text = new URLSearchParams(given.map(([name, value]) => [name, writeValue(value)])).toString();
  return text && `?${text}`;
}
