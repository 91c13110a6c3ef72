import { isRecord } from "#shared/readers.ts";
import { cut } from "#shared/cut.ts";

const MOST = 5;
const LONGEST = 60;
const LONGEST_IN_ALL = 200;

/** A few titles of documents, to show what an agent can work with. Their number and length are up to strangers. */
export function readDocumentTitles(answer: unknown): string[] {
  const given: unknown = isRecord(answer) ? answer["titles"] : undefined;
  const titles: string[] = [];
  let left = LONGEST_IN_ALL;
  for (const one of Array.isArray(given) ? (given as unknown[]) : []) {
    const title = typeof one === "string" ? cut(one.trim(), LONGEST) : "";
    if (!title) continue;
    if (title.length > left || titles.length === MOST) break;
    titles.push(title);
    left -= title.length;
  }
  return titles;
}
