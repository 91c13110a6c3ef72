/** From here to there, the end not included. */
export type Range = [start: number, end: number];
export type Found = {
  spans: Range[];
  /** Nothing new can begin before this place. */
  resume?: number;
};
export type Rule = {
  /** Begins with a fixed word, and every repetition has an end: a hostile line mustn't hold anybody up. */
  pattern: RegExp;
  /** Texts without it are passed over. */
  hint?: string;
  find: (match: RegExpExecArray, text: string) => Found;
};

export const nothing: Found = { spans: [] };
