import type { Question } from "./question.ts";

/** A time that somebody means, and the words that say it. */
export type Span = { from: number; to: number; said: readonly string[] };

const DAY = 86_400_000;
const MONTHS = "january february march april may june july august september october november december".split(" ");
const DAYS = "sunday monday tuesday wednesday thursday friday saturday".split(" ");
const SEASONS: readonly (readonly [RegExp, number])[] = [
  [/\bspring\b|春天|春季/, 2],
  [/\bsummer\b|夏天|夏季|暑假/, 5],
  [/\b(?:autumn|fall)\b|秋天|秋季/, 8],
  [/\bwinter\b|冬天|冬季|寒假/, 11],
];

/** The time that a question names. Of a month or season without a year it is the last one that has begun. */
export function spanOf({ asked, now }: Pick<Question, "asked" | "now">): Span | undefined {
  const today = new Date(now).setHours(0, 0, 0, 0);
  // "Last year" alone is a year; with a month or season it says which one.
  const year = /last year|去年/.test(asked) ? -1 : /this year|今年/.test(asked) ? 0 : undefined;
  const inYear = year === undefined ? "" : ` ${new Date(now).getFullYear() + year}`;
  const part = named(asked, now) && named(asked + inYear, now);
  const { said, span } = (inYear ? part : undefined) ?? relative(asked, today) ?? named(asked, now) ?? {};
  return span && said ? { from: span[0], to: span[1], said: said.split(/\s+/) } : undefined;
}

type Found = { said: string; span: [from: number, to: number] };

function relative(asked: string, today: number): Found | undefined {
  const date = new Date(today);
  const week = today - ((date.getDay() + 6) % 7) * DAY;
  const month = (ahead: number) => new Date(date.getFullYear(), date.getMonth() + ahead, 1).getTime();
  const year = (ahead: number) => new Date(date.getFullYear() + ahead, 0, 1).getTime();
  const spans: [RegExp, number, number][] = [
    [/day before yesterday|前天/, today - 2 * DAY, today - DAY],
    [/yesterday|last night|昨天|昨晚|昨夜/, today - DAY, today],
    [/today|tonight|this morning|今天|今早|今晚/, today, today + DAY],
    [/last week|上周|上星期/, week - 7 * DAY, week],
    [/this week|本周|这周|这星期/, week, week + 7 * DAY],
    [/last month|上个月|上月/, month(-1), month(0)],
    [/this month|这个月|本月/, month(0), month(1)],
    [/last year|去年/, year(-1), year(0)],
    [/this year|今年/, year(0), year(1)],
  ];
  const chinese = /(?<![每下])(?:周|星期)([日一二三四五六])/.exec(asked);
  const weekday = chinese
    ? "日一二三四五六".indexOf(chinese[1] ?? "")
    : DAYS.findIndex((day) => new RegExp(`\\b(?:on|last) ${day}\\b`).test(asked));
  if (weekday >= 0) {
    const from = today - ((date.getDay() - weekday + 7) % 7) * DAY;
    return { said: chinese?.[0] ?? DAYS[weekday] ?? "", span: [from, from + DAY] };
  }
  for (const [pattern, from, to] of spans) {
    const said = pattern.exec(asked)?.[0];
    if (said) return { said, span: [from, to] };
  }
  return undefined;
}

function named(asked: string, now: number): Found | undefined {
  const inYear = /(?<!\d)((?:19|20)\d\d)(?!\d)/.exec(asked)?.[1];
  const chinese = /(?<!\d)(1[0-2]|[1-9])\s*月/.exec(asked);
  // "may" is also another word.
  const english = MONTHS.findIndex((month) =>
    new RegExp(`\\b${month === "may" ? "(?:in|last|of) may" : month}\\b`).test(asked),
  );
  const season = SEASONS.find(([pattern]) => pattern.test(asked));
  const month = chinese ? Number(chinese[1]) - 1 : english >= 0 ? english : season?.[1];
  if (month === undefined && !inYear) return undefined;
  const said = [inYear, chinese?.[0], MONTHS[english], season?.[0].exec(asked)?.[0]].filter(Boolean).join(" ");
  const monthIn = (year: number, at: number) => new Date(year, at, 1).getTime();
  if (month === undefined) return { said, span: [monthIn(Number(inYear), 0), monthIn(Number(inYear) + 1, 0)] };
  const begun = (year: number) => monthIn(year, month);
  const current = new Date(now).getFullYear();
  const year = inYear ? Number(inYear) : begun(current) <= now ? current : current - 1;
  const isSeason = !chinese && english < 0;
  return { said, span: [begun(year), monthIn(year, month + (isSeason ? 3 : 1))] };
}
