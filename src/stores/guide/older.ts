import { t } from "#src/i18n/onboarding.ts";
import type { OnboardingTurn } from "#src/services/local-server/index.ts";
import { type GuideNames, namesIn } from "./names.ts";
import { type GuideQuestion, type GuideReply, type GuideStep, optionsIn } from "./reply.ts";

/** Older devices know two questions, and prose that belongs to steps which are gone. */

/** Their name for a question. */
export const olderStep = (step: GuideStep): string => (step === "workFocus" || step === "done" ? step : "occupation");

/** Files, services and permissions have pages of their own by now. */
const GONE =
  /本地\s*(?:文件|资料|目录)|[网云]盘|选择文件夹|导入(?:文件|资料)|(?:连接|授权)\s*(?:服务|账号|账户|数据)|\b(?:connect|authorize|oauth|integration|data[\s-]?source|cloud[\s-]?drive|folder picker|airtable|github|gmail|linear|notion|obsidian|slack|teable)\b/i;
const ABOUT_WORK = /职业|职位|岗位|从事什么|负责什么|\brole\b|\bjob\b|responsibilit|what do you do|kind of work/i;
const ABOUT_SOURCES =
  /资料|文件|数据|信息源|来源|放在哪里|存在哪里|本地|material|\bfile|data source|where.*(?:keep|live|store|located)/i;
const ABOUT_FIRST_TASK =
  /最希望|先帮|优先|哪类事情|反复耗时|help.*first|first.*help|priority|recurring|time-consuming|\btask/i;

export const questionText = (step: GuideQuestion, { userName }: GuideNames): string =>
  step === "assistantName" && userName
    ? t("onboarding:guide.ask.assistantNameFor", { user: userName })
    : t(`onboarding:guide.ask.${step}`);

function promptOf(display: string, step: GuideStep, names: GuideNames): string {
  const prompt = display.trim();
  if (step === "done") return prompt || t("onboarding:guide.done");
  // What a question is about stands at its beginning; these patterns take the square of a long text's length.
  const begin = prompt.slice(0, 2000);
  const isOff =
    ABOUT_SOURCES.test(begin) ||
    (step === "occupation" && ABOUT_FIRST_TASK.test(begin)) ||
    (step === "workFocus" && ABOUT_WORK.test(begin));
  return prompt && !isOff ? prompt : questionText(step, names);
}

const extractedIn = ({ extracted }: OnboardingTurn, field: GuideQuestion) => {
  const value: unknown = extracted[field];
  return typeof value === "string" ? value.trim() : "";
};

const nameOptions = (step: GuideStep) => (step === "userName" ? [t("onboarding:guide.ratherNot")] : []);

/** The client asks for the names first. An answer that the device didn't take keeps its question. */
export function readOlderReply(turn: OnboardingTurn, answered?: GuideStep): GuideReply {
  const names = namesIn(turn.context);
  const { userName = "", assistantName = "", isUserNameDeferred } = names;
  const isCompleted = turn["completed"] === true;
  const profile = {
    userName,
    assistantName,
    occupation: extractedIn(turn, "occupation"),
    workFocus: extractedIn(turn, "workFocus"),
  };
  const skipped: unknown = turn["skipped_steps"];
  const isSettled = (field: "occupation" | "workFocus") =>
    profile[field] !== "" || (Array.isArray(skipped) && skipped.includes(field));
  const told = turn.step === "done" ? "done" : turn.step === "occupation" ? "occupation" : "workFocus";
  const step = ((): GuideStep => {
    if (isCompleted) return "done";
    if (!userName && !isUserNameDeferred) return "userName";
    if (!assistantName) return "assistantName";
    if (answered !== "occupation" && answered !== "workFocus") return told;
    if (!isSettled(answered)) return answered;
    return answered === "occupation" ? "workFocus" : "done";
  })();
  const isToldStep = step === told;
  return {
    step,
    prompt: promptOf(isToldStep ? turn.display : "", step, names),
    options: isToldStep ? optionsIn(turn.options).filter((option) => !GONE.test(option)) : nameOptions(step),
    profile,
    isLed: false,
    isCompleted,
  };
}
