/** What an authorization page calls back with, one of them. */
export type HomeLoginAnswer = { state: string; code?: string; error?: string };

const LONGEST = 2048;
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f]/;

/** Reads a callback's query as a whole: one with anything else in it was made by somebody else. */
export function parseHomeAssistantCallbackSearch(search: string): HomeLoginAnswer | undefined {
  const pairs = [...new URLSearchParams(search)];
  const found = new Map(pairs);
  const isSound = ([name, value]: [string, string]) =>
    ["code", "state", "error"].includes(name) && value !== "" && value.length <= LONGEST && !CONTROL.test(value);
  if (found.size < pairs.length || !pairs.every(isSound)) return undefined;
  const [state, code, error] = [found.get("state"), found.get("code"), found.get("error")];
  if (state === undefined || (code === undefined) === (error === undefined)) return undefined;
  return { state, ...(code !== undefined && { code }), ...(error !== undefined && { error }) };
}
