import { timezoneOf } from "../timezone.ts";
import type { Step } from "../scenario/steps.ts";
import { type Question, say } from "./question.ts";

const DAYS = "sunday monday tuesday wednesday thursday friday saturday".split(" ");
const CHINESE_DAYS = "日一二三四五六";
const HALF_DAYS: readonly (readonly [RegExp, number, boolean])[] = [
  [/\bmorning\b|早上|早晨|上午/, 8, false],
  [/\bnoon\b|中午/, 12, false],
  [/\bafternoon\b|下午/, 15, true],
  [/\bevening\b|\btonight\b|晚上|傍晚|今晚/, 18, true],
  [/\bnight\b|夜里/, 21, true],
];
const OFTEN =
  /\b(?:every|each)\s+(?:single\s+)?(weekday|working day|workday|day|morning|noon|afternoon|evening|night|week|month|hour|(?:sun|mon|tues|wednes|thurs|fri|satur)day)s?\b|\b(daily|weekly|monthly|hourly)\b|\bon\s+((?:sun|mon|tues|wednes|thurs|fri|satur)days)\b|每(天|日|晚|早|周末?[一二三四五六日天]?|星期[一二三四五六日天]?|个?工作日|个?月|小时)/;
const REMIND = /\bremind (?:me|us)\b|\bwake (?:me|us)(?: up)?\b|\b(?:an?|the) reminder\b|提醒(?:我|我们|一下)?/;
const WAKE = /\bwake (?:me|us)\b|叫我起床/;
const NUMBERS = "零一二三四五六七八九十";

type Clock = { hour: number; minute: number; said: string };

const HOURS = "zero one two three four five six seven eight nine ten eleven twelve".split(" ");
const englishNumber = (text: string): number => (HOURS.includes(text) ? HOURS.indexOf(text) : Number(text));
const chineseNumber = (text: string): number => {
  if (/^\d+$/.test(text)) return Number(text);
  const [tens, ones] = text.includes("十") ? text.split("十") : ["0", text];
  const one = (sign: string | undefined, otherwise: number) => (sign ? Math.max(0, NUMBERS.indexOf(sign)) : otherwise);
  return (text.includes("十") ? one(tens, 1) : 0) * 10 + one(ones, 0);
};

/** The time of day that somebody names; eight in the morning when they name none. */
function clockIn(asked: string): Clock {
  const part = HALF_DAYS.find(([pattern]) => pattern.test(asked));
  const isLate = part?.[2] === true;
  const english =
    /\b(?:at|by)\s+(half past\s+)?(\d{1,2}|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)(?:[:.](\d\d))?\s*(am|pm|a\.m\.|p\.m\.|o['’]?clock)?(?![\d:])/.exec(
      asked,
    );
  const chinese =
    /(\d{1,2}|[零一二三四五六七八九十]{1,3})\s*点(半|\s*(\d{1,2}|[零一二三四五六七八九十]{1,3})\s*分)?/.exec(asked);
  if (!english && !chinese)
    return { hour: part?.[1] ?? 8, minute: 0, said: part ? (part[0].exec(asked)?.[0] ?? "") : "" };
  const hour = english ? englishNumber(english[2] ?? "8") : chineseNumber(chinese?.[1] ?? "8");
  const minute = english
    ? english[1]
      ? 30
      : Number(english[3] ?? 0)
    : chinese?.[2] === "半"
      ? 30
      : chineseNumber(chinese?.[3] ?? "零");
  // Nobody wants to be told at five in the morning without saying so.
  const isEarly = english !== null && !english[4] && !part && hour < 7;
  const isAfternoon =
    isEarly || english?.[4]?.startsWith("p") === true || (isLate && english?.[4]?.startsWith("a") !== true);
  return {
    hour: (isAfternoon && hour < 12 ? hour + 12 : hour) % 24,
    minute: Math.min(minute, 59),
    said: (english ?? chinese)?.[0] ?? "",
  };
}

const time = ({ hour, minute }: Clock) => `${hour}:${String(minute).padStart(2, "0")}`;

type Plan = { schedule: string; human: string };

function repeated(question: Question, clock: Clock): Plan | undefined {
  const [, one, two, three, four] = OFTEN.exec(question.asked) ?? [];
  const how = one ?? two ?? three?.replace(/s$/, "") ?? four;
  if (how === undefined) return undefined;
  const { hour, minute } = clock;
  const at = say(question, ` at ${time(clock)}`, ` ${time(clock)}`);
  const plan = (fields: string, english: string, chinese: string): Plan => ({
    schedule: `${minute} ${hour} ${fields}`,
    human: say(question, english, chinese) + at,
  });
  const chineseDay = /[一二三四五六日天]$/.exec(how)?.[0].replace("天", "日");
  const day = /^(?:周|星期)./.test(how) ? CHINESE_DAYS.indexOf(chineseDay ?? "") : DAYS.indexOf(how);
  if (/^hour|小时/.test(how)) return { schedule: "every 1h", human: say(question, "every hour", "每小时") };
  if (day >= 0)
    return plan(
      `* * ${day}`,
      `every ${DAYS[day]!.replace(/^./, (letter) => letter.toUpperCase())}`,
      `每周${CHINESE_DAYS[day]}`,
    );
  if (/work|weekday|工作日/.test(how)) return plan("* * 1-5", "on weekdays", "每个工作日");
  if (/^week|周|星期/.test(how)) return plan("* * 1", "every Monday", "每周一");
  if (/^month|月/.test(how)) return plan("1 * *", "on the first of each month", "每月 1 日");
  return plan("* * *", "every day", "每天");
}

/** A single time, written by the clock of the device's place. */
function once(question: Question, clock: Clock): Plan | undefined {
  const { asked, now, device } = question;
  const after = /\bin (\d+|an?|half an) (minutes?|hours?)\b|(\d+|半)\s*个?(分钟|小时)(?:后|以后|之后)/.exec(asked);
  if (after) {
    const amount = after[1] ?? after[3] ?? "1";
    const isHour = /hour|小时/.test(after[2] ?? after[4] ?? "");
    const minutes = (/^half|半/.test(amount) ? 0.5 : Number(amount) || 1) * (isHour ? 60 : 1);
    const told = say(question, after[0], after[0]);
    return { schedule: `${Math.max(1, Math.round(minutes))}m`, human: told };
  }
  const timeZone = timezoneOf(device);
  const dayOf = (at: number) => new Intl.DateTimeFormat("en-CA", { timeZone }).format(at);
  const weekday = DAYS.findIndex((day) => asked.includes(day));
  const chinese = /(?:周|星期)([一二三四五六日天])/.exec(asked)?.[1]?.replace("天", "日");
  const wanted = weekday >= 0 ? weekday : chinese ? CHINESE_DAYS.indexOf(chinese) : -1;
  const today = new Date(`${dayOf(now)}T12:00:00Z`);
  const ahead = /tomorrow|明天|明早|明晚/.test(asked)
    ? 1
    : /后天/.test(asked)
      ? 2
      : wanted >= 0
        ? (wanted - today.getUTCDay() + 7) % 7 || 7
        : 0;
  const localOf = (days: number) => {
    const day = new Date(today.getTime() + days * 86_400_000).toISOString().slice(0, 10);
    const naive = Date.parse(`${day}T${time(clock).padStart(5, "0")}:00Z`);
    const shown = new Date(naive).toLocaleString("sv-SE", { timeZone }).replace(" ", "T");
    return naive - (Date.parse(`${shown}Z`) - naive);
  };
  const first = localOf(ahead);
  const at = first > now ? first : localOf(ahead + 1);
  const human = new Intl.DateTimeFormat(question.isChinese ? "zh-CN" : "en-GB", {
    timeZone,
    weekday: "long",
    day: "numeric",
    month: "long",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).format(at);
  return { schedule: new Date(at).toISOString(), human };
}

/** What is to be done, without the words that say when. */
function taskIn(text: string, clock: Clock): string {
  const plain = text
    .replace(new RegExp(OFTEN.source, "i"), " ")
    .replace(new RegExp(REMIND.source, "i"), " ")
    .replace(clock.said ? new RegExp(clock.said.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"), "i") : /$^/, " ")
    .replace(
      /\b(?:in (?:\d+|an?|half an) (?:minutes?|hours?)|tomorrow|today|tonight|on (?:sun|mon|tues|wednes|thurs|fri|satur)day|in the (?:morning|afternoon|evening)|at night)\b/gi,
      " ",
    )
    .replace(
      /明天|明早|明晚|后天|今天|今晚|早上|早晨|上午|中午|下午|晚上|傍晚|(?:周|星期)[一二三四五六日天]|(?:\d+|半)\s*个?(?:分钟|小时)(?:后|以后|之后)/g,
      " ",
    )
    .replace(/\s+/g, " ")
    .trim()
    .replace(
      /^(?:(?:can|could|would) you |please |i(?:['’]d| would)? (?:like|want)(?: to (?:have|get|hear|know))? |i need |give me |send me |tell me |请|帮我|告诉我|跟我说|提醒我|给我|我想要?|要|, )+/i,
      "",
    )
    .replace(/^(?:to|about|of|that|for|,|，|：|:)\s*/i, "")
    .replace(/(?:\s*,)?\s*(?:please|thanks?(?: you)?)?[.!?。！？，,\s]*$/i, "")
    .trim();
  return plain.charAt(0).toUpperCase() + plain.slice(1);
}

const WEB = /\b(?:news|weather|prices?|stocks?|internet|web|online|forecast)\b|新闻|天气|股票|价格|网上/;
export const REMINDER = /^(?:Reminder|提醒)[:：]\s*/;

/** Somebody wants something at its time, once or again and again: that is planned with their own words. */
export function proposalSkill(question: Question): Step[] | undefined {
  const { asked, text } = question;
  // One that is there is meant.
  if (/^(?:please )?(?:cancel|stop|delete|pause)\b|^(?:请|帮我)?(?:取消|删除|停止|暂停)/.test(asked.trim()))
    return undefined;
  const isReminder = REMIND.test(asked);
  const isQuestion = /^(?:what|which|when|how|why|who|do|does|did|is|are)\b|什么|哪些|吗[?？]?$|多少/.test(
    asked.trim(),
  );
  if (!isReminder && (!OFTEN.test(asked) || isQuestion)) return undefined;
  const clock = clockIn(asked);
  const plan = repeated(question, clock) ?? once(question, clock);
  const task = taskIn(text, clock) || (WAKE.test(asked) ? say(question, "Time to get up", "该起床了") : "");
  if (!plan || !task) {
    return [
      {
        say: say(
          question,
          "What should I do then? Say it in one sentence, such as “Remind me tomorrow at six to call the school”.",
          "到时候要做什么？请用一句话告诉我，例如“明天下午六点提醒我给学校打电话”。",
        ),
      },
    ];
  }
  const action = {
    mode: "create",
    name: task.slice(0, 60),
    schedule_human: plan.human,
    schedule: plan.schedule,
    prompt: isReminder ? `${say(question, "Reminder: ", "提醒：")}${task}` : task,
    deliver: { mode: "origin" },
  };
  const note =
    !isReminder && WEB.test(asked)
      ? say(
          question,
          " This simulated home isn’t connected to the internet, though, so each run can only tell you that.",
          "不过这个模拟环境不能上网，所以每次运行只能告诉你这一点。",
        )
      : "";
  const intro = say(
    question,
    `This is what I’d schedule. It starts once you approve it.${note}`,
    `我打算这样安排，你同意后才会开始。${note}`,
  );
  return [{ say: `${intro}\n\n\`\`\`morvane-cron-action\n${JSON.stringify(action)}\n\`\`\`` }];
}
