import { type Run, schedulesOf } from "../schedules/store.ts";
import type { Step } from "../scenario/steps.ts";
import { looked, type Skill } from "./parts.ts";
import { spanOf } from "./spans.ts";
import { momentOf, type Question, say, shareOf } from "./question.ts";

const ABOUT =
  /\b(?:schedul\w*|tasks?|reminders?|routines?|by (?:yourself|itself)|automatic\w*|planned|upcoming)\b|^plan (?:my|our|the) (?:day|week(?:end)?|month)\b|定时|任务|自动|计划|日程|安排/;
const FAILED = /\b(?:fail\w*|wrong|errors?|problems?|broke\w*)\b|失败|出错|问题/;
const DID =
  /\b(?:what did you do|what have you done|while i was|overnight|last night|ran\b|results?)\b|你做了什么|运行结果|昨晚/;
const MEASURED = /^how (?:much|warm|cold|high)\b|\btemperature\b|用了多少|多少度/;
const MONEY = /\b(?:spend|spent|pay|paid|costs?)\b|花了|多少钱/;
const OWN_WORDS =
  /^(?:schedul\w*|tasks?|reminders?|routines?|automatic\w*|plan(?:ned)?|upcoming|yourself|itself|run|ran|report|fail\w*|wrong|errors?|problems?|定时|任务|自动|计划|日程|运行|失败|安排)$/;
const MOST_SHOWN = 6;
/** Whether people can make something of it; the runtime's own words stand with the run. */
const isPlain = (summary: string) => summary !== "" && !/Error|Errno|HTTP|returned \d{3}|[[\]_{}]/.test(summary);

/** The last result of a task for which it holds. */
function lastResult(question: Question, fits: (run: Run) => boolean): Step[] | undefined {
  const { device } = question;
  const plain = schedulesOf(device)
    .runs.filter(({ status, summary }) => status === "success" && isPlain(summary))
    .toSorted((a, b) => b.finished_at - a.finished_at);
  const latest = new Set<string>();
  const run = plain.find((one) => {
    const isLatest = !latest.has(one.job_id);
    latest.add(one.job_id);
    return isLatest && fits(one);
  });
  return run && [{ say: `**${run.job_name}**, ${momentOf(question, run.finished_at)}: ${run.summary}` }];
}

/** What a task measures again and again. */
export const measuredSkill: Skill = (question) =>
  MEASURED.test(question.asked) && question.words.length
    ? lastResult(
        question,
        ({ job_name, summary }) =>
          shareOf(question.words, job_name) >= 0.5 && (!MONEY.test(question.asked) || /[€$£¥元]/.test(summary)),
      )
    : undefined;

/** What a task has found out that nobody has asked for. */
export const resultSkill: Skill = (question) =>
  question.words.length > 1
    ? lastResult(question, ({ job_name, summary }) => shareOf(question.words, `${job_name} ${summary}`) === 1)
    : undefined;

/** What the agents do by themselves, and what came of it. */
export const scheduleSkill: Skill = (question: Question): Step[] | undefined => {
  const { asked, device, words } = question;
  const all = schedulesOf(device);
  // The device's own tasks and those of apps stand in no list.
  const jobs = all.jobs.filter(({ managed_by: isHidden }) => !isHidden);
  const runs = all.runs.filter(({ agent_id, job_id }) => !all.find(agent_id, job_id)?.managed_by);
  const span = spanOf(question);
  const about = words.filter((word) => !OWN_WORDS.test(word) && !span?.said.includes(word));
  const named = about.length
    ? jobs.filter(({ name, prompt, deliver }) => shareOf(about, `${name} ${prompt} ${deliver}`) >= 0.6)
    : [];
  const wantsFailures = FAILED.test(asked);
  const isWhen = named.length > 0 && /\bwhen\b|\bnext\b|什么时候|下一次|几点/.test(asked);
  const isAsked = ABOUT.test(asked) || DID.test(asked) || (wantsFailures && !about.length) || isWhen;
  if (!isAsked) return undefined;
  const look = looked("list_schedules", {}, say(question, `${jobs.length} tasks`, `${jobs.length} 个任务`));
  if (!jobs.length && !runs.length) {
    return [
      look,
      {
        say: say(
          question,
          "I don’t have any scheduled tasks yet. Try “Remind me tomorrow at six to call the school”.",
          "目前没有定时任务。可以这样说：“明天下午六点提醒我给学校打电话”。",
        ),
      },
    ];
  }
  const newest = runs.toSorted((a, b) => b.finished_at - a.finished_at);
  if (wantsFailures || DID.test(asked)) {
    // A night ends in the morning.
    const until = (span?.to ?? Infinity) + (/night|昨晚/.test(asked) ? 9 * 3_600_000 : 0);
    const ofNamed = newest.filter(
      ({ job_id, finished_at }) =>
        (!named.length || named.some(({ id }) => id === job_id)) &&
        finished_at >= (span?.from ?? 0) &&
        finished_at < until,
    );
    const shown = ofNamed.filter(({ status }) => !wantsFailures || status !== "success").slice(0, MOST_SHOWN);
    if (!shown.length) {
      const none = wantsFailures
        ? say(question, "Nothing has failed.", "没有失败的任务。")
        : say(question, "No task ran then.", "那段时间没有运行任何任务。");
      return [look, { say: none }];
    }
    const rows = shown.map(({ job_name, finished_at, summary, status }) => {
      const how = status === "success" ? "" : say(question, " (went wrong)", "（出错）");
      return `- **${job_name}**, ${momentOf(question, finished_at)}${how}${isPlain(summary) ? `: ${summary}` : ""}`;
    });
    return [look, { say: rows.join("\n") }];
  }
  const shown = (named.length ? named : jobs)
    .filter(({ next_run_at }) => next_run_at !== null || named.length)
    .toSorted((a, b) => (a.next_run_at ?? "9").localeCompare(b.next_run_at ?? "9"));
  if (!shown.length)
    return [look, { say: say(question, "Nothing is planned at the moment.", "目前没有等待运行的任务。") }];
  const rows = shown.slice(0, MOST_SHOWN).map(({ name, next_run_at }) => {
    const next = next_run_at ? momentOf(question, next_run_at) : say(question, "not planned", "未安排");
    return `- **${name}**: ${next}`;
  });
  const more =
    shown.length > MOST_SHOWN
      ? say(
          question,
          `\n\n${shown.length - MOST_SHOWN} more are under Schedules.`,
          `\n\n另外 ${shown.length - MOST_SHOWN} 个在“定时任务”里。`,
        )
      : "";
  return [look, { say: `${say(question, "This comes next:", "接下来：")}\n\n${rows.join("\n")}${more}` }];
};
