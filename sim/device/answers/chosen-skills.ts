import { scriptFor } from "../chat/state.ts";
import type { Step } from "../scenario/steps.ts";
import { looked, type Skill } from "./parts.ts";
import { type Question, say } from "./question.ts";

/** What comes of the skills that are offered for a message, whatever is written beside their names. */
const USES: Readonly<Record<string, (question: Question) => Step[] | undefined>> = {
  "letters-in-short": (question) =>
    scriptFor(question.device.chat, say(question, "letters scanned since Monday", "扫描的信件")),
  "receipts-to-table": (question) => [
    looked("read_receipts", {}, say(question, "4 receipts", "4 张收据")),
    {
      say: say(
        question,
        "| Shop | Day | Amount |\n| --- | --- | ---: |\n| Garden centre | 3 December | 48.90 € |\n| Hardware shop | 9 December | 31.20 € |\n| School | 14 December | 12.00 € |\n| Pharmacy | 21 December | 17.45 € |\n\nTogether that’s **109.55 €**. Only the hardware shop counts for the tax return.",
        "| 商店 | 日期 | 金额 |\n| --- | --- | ---: |\n| 园艺店 | 12 月 3 日 | 89.00 元 |\n| 五金店 | 12 月 9 日 | 64.50 元 |\n| 学校 | 12 月 14 日 | 60.00 元 |\n| 药店 | 12 月 21 日 | 38.50 元 |\n\n合计 **252.00 元**。",
      ),
    },
  ],
  "free-evening": (question) => [
    looked("read_calendars", {}, say(question, "3 calendars", "3 个日历")),
    {
      say: say(
        question,
        "Tuesday and Thursday evening are free for all of you. On Wednesday there’s the parents’ evening.",
        "周二和周四晚上大家都有空。周三晚上有家长会。",
      ),
    },
  ],
};

export const chosenSkill: Skill = (question: Question): Step[] | undefined => {
  const slug = Object.keys(USES).find((name) => question.asked.includes(name));
  return slug === undefined ? undefined : USES[slug]?.(question);
};
