import { thingsOf } from "../hardware/things.ts";
import type { Step } from "../scenario/steps.ts";
import { suggested, type Skill } from "./parts.ts";
import { placeFor } from "./places.ts";
import { numberOf, type Question, say } from "./question.ts";
import { canAnswer } from "./talk.ts";

const HOW =
  /^(?:how (?:do|can|to)|where (?:do|can|is the (?:setting|switch))|can (?:i|we)\b|is it possible|(?:show|open)(?: me)? (?:my|our|the) (?:albums?|credits|shortcuts)\b)|怎么|如何|在哪里?(?:设置|改|添加|开启)|能不能在/;

/** Somebody who asks how to do something is told where that is done. */
export const helpSkill: Skill = (question: Question): Step[] | undefined => {
  const place = HOW.test(question.asked.trim()) && placeFor(question);
  if (!place) return undefined;
  return [{ say: say(question, `That’s under ${place[1]}.`, `在${place[2]}里。`) }];
};

const PRIVATE =
  /\bprivate\b|\bwho (?:can|may) (?:see|read)\b|\b(?:safe|secure)\b.*\b(?:data|files?|here)\b|\btrust (?:you|this)\b|安全吗|谁能看到|隐私|可信/;

/** What people want to know before they trust it. */
export const trustSkill: Skill = (question: Question): Step[] | undefined =>
  PRIVATE.test(question.asked)
    ? [
        {
          say: say(
            question,
            `Your files, meetings and chats are on **${question.device.name}**. You decide what may leave it under Settings, Privacy.`,
            `你的文件、会议和对话都在**${question.device.name}**上。哪些内容可以离开设备，见“设置”的“隐私”。`,
          ),
        },
      ]
    : undefined;

const THINGS =
  /\b(?:which|what|how many) (?:devices|things|printers?|speakers?)\b|\b(?:is|are) (?:the|my|our)\b.*\b(?:printers?|speakers?|tv|television)\b|有哪些(?:设备|打印机|音箱)|打印机.*吗/;

/** What is connected at home, and what doesn't answer. */
export const thingsSkill: Skill = (question: Question): Step[] | undefined => {
  if (!THINGS.test(question.asked)) return undefined;
  const things = thingsOf(question.device);
  const rows = [
    ...[...things.cameras.values()].map(({ name, host }) => ({ name, host, kind: say(question, "camera", "摄像头") })),
    ...[...things.printers.values()].map(({ name, host }) => ({
      name,
      host,
      kind: say(question, "printer", "打印机"),
    })),
  ].map(({ name, host, kind }) => {
    const isAway = things.away.has(String(host));
    return `- **${name}** (${kind})${isAway ? say(question, ": doesn’t answer", "：没有响应") : ""}`;
  });
  const where = say(
    question,
    "More can be added under Settings, Connections, “At home”.",
    "可以在“设置”的“连接”里的“家中”添加更多。",
  );
  const none = say(question, "No camera or printer is connected here yet.", "这里还没有连接摄像头或打印机。");
  return [{ say: `${rows.length ? rows.join("\n") : none}\n\n${where}` }];
};

const STATE =
  /^(?:is|are) (?:the|my|our|all)\b(?!.*\b(?:cameras?|printers?|apps?|devices?|tasks?|meetings?)\b).*\b(?:on|off|open|closed|shut|locked|running)[\s?!.]*$|(?:门|窗|灯|暖气|空调|炉子|水龙头)(?:都|还)?(?:锁|关|开|亮)(?:着|了|好了?|上了?)?吗/;

/** Whether something at home is on or locked can't be looked up, and nothing that is written about it says so. */
export const stateSkill: Skill = (question: Question): Step[] | undefined =>
  STATE.test(question.asked.trim())
    ? [
        {
          say: say(
            question,
            "I can’t check that: nothing in this simulated home tells me. Here’s what I can answer:",
            "这个我看不到：模拟环境里没有可以查询的设备。下面这些我可以回答：",
          ),
        },
        suggested(canAnswer(question)),
      ]
    : undefined;

const OTHER_SCRIPT =
  /[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Cyrillic}\p{Script=Arabic}\p{Script=Greek}]/u;
const OTHER_WORDS =
  /(?<!\p{L})(?:wann|wie|wo|wer|welche|ist|sind|der|die|das|und|was|kannst|du|ich|mir|mein|meine|zeig|vom|nicht|geht|heute|où|quand|quel|quelle|est|les|tu|peux|montre|moi|mes|du|des|combien|cuándo|dónde|qué|cuál|cuánto|está|los|puedes|mis|del|hoy|che|quando|dove|sono|puoi|cosa|mie|della|oggi)(?!\p{L})/gu;
const OTHER_GREETING = /^(?:hallo|guten (?:tag|morgen|abend)|hola|bonjour|salut|ciao|buongiorno)(?!\p{L})/u;

/** Looking for words of a language that nobody here speaks finds anything or nothing. */
export const foreignSkill: Skill = (question: Question): Step[] | undefined =>
  !question.isChinese &&
  (OTHER_SCRIPT.test(question.asked) ||
    OTHER_GREETING.test(question.asked) ||
    new Set(question.asked.match(OTHER_WORDS)).size >= 2)
    ? [
        { say: "This simulated home only understands English and Chinese. Here’s what I can answer:" },
        suggested(canAnswer(question)),
      ]
    : undefined;

const UNITS = { second: 1, minute: 60, hour: 3600, day: 86_400, week: 604_800 };
const MANY = /how many (second|minute|hour|day)s (?:are (?:there )?in|has) (?:an? |one )?(minute|hour|day|week)\b/;

/** What is the same in every home. */
export const unitSkill: Skill = (question: Question): Step[] | undefined => {
  const [, small, large] = MANY.exec(question.asked) ?? [];
  if (!small || !large) return undefined;
  const count = UNITS[large as keyof typeof UNITS] / UNITS[small as keyof typeof UNITS];
  return count >= 1 ? [{ say: `**${numberOf(question, count)}** ${small}s.` }] : undefined;
};
