/** A point inside of a name, such as "notes.md", ends nothing. */
const SENTENCE_END = /[。！？]|(?<![.!?])[.!?]+(?![\w./!?])/;
const SEPARATORS = "，,、;；";
/**
 * Where the result is to be kept, once the path itself is gone. Never the second half of another word, such as "merge"
 * and "cache".
 */
const DANGLING = new RegExp(
  `[${SEPARATORS}]?\\s*(?:并且|(?<!合)并|且)?\\s*(?:保存|写入|输出|(?<![内储库暂留缓])存)\\s*[为到至入]?\\s*$`,
);
const ENDING = `[${SEPARATORS}:：\\s]`;
/** Looked for from where they begin, or a long row of them in the middle would hold up the page. */
const END = new RegExp(`(?<!${ENDING})${ENDING}+$`);

/** An instruction for a sub-agent as a short title. */
export function humanizeDelegationGoal(goal: string): string {
  const plain = goal
    .replace(/`[^`]*`/g, "")
    .replace(/\s+/g, " ")
    .trim();
  const end = plain.search(SENTENCE_END);
  const sentence = end > 0 ? plain.slice(0, end) : plain;
  return sentence.replace(END, "").replace(DANGLING, "").replace(END, "") || goal.trim();
}
