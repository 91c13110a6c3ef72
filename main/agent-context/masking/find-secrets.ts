import { MOST_MATCH } from "./keys.ts";
import type { Range, Rule } from "./rule.ts";
import { RULES } from "./rules.ts";

export type Secrets = {
  /** What has to be masked. */
  spans: Range[];
  /** Everything that was looked at as a whole, secret or not: a text may not be cut inside of one. */
  intervals: Range[];
};

export function findSecrets(text: string, rules: readonly Rule[] = RULES): Secrets {
  const found: Secrets = { spans: [], intervals: [] };
  for (const { pattern, hint, find } of rules) {
    if (hint && !text.includes(hint)) continue;
    pattern.lastIndex = 0;
    for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
      const { spans, resume = 0 } = find(match, text);
      const end = spans.reduce((furthest, [, end]) => Math.max(furthest, end), match.index + match[0].length);
      for (const span of spans) found.spans.push(span);
      found.intervals.push([match.index, Math.min(Math.max(end, resume), match.index + MOST_MATCH)]);
      pattern.lastIndex = Math.max(end, resume, match.index + 1);
    }
  }
  return found;
}
