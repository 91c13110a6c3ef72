import { appsOf } from "../apps/apps.ts";
import { thingsOf } from "../hardware/things.ts";
import { meetingsOf } from "../meetings/meeting-store.ts";
import { schedulesOf } from "../schedules/store.ts";
import type { Step } from "../scenario/steps.ts";
import { placeOfOrder } from "./places.ts";
import { suggested, type Skill } from "./parts.ts";
import { numberOf, type Question, say } from "./question.ts";

/** Three questions that this home answers from what it really has. */
export function canAnswer(question: Question): string[] {
  const { device } = question;
  const meetings = meetingsOf(device);
  const meeting = meetings.list().find((one) => typeof one["report_json"] === "string") ?? meetings.list()[0];
  const title = meeting && meetings.titleOf(meeting);
  return [
    ...(title ? [say(question, `What was decided in “${title}”?`, `“${title}”决定了什么？`)] : []),
    ...(device.files.drawn ? [say(question, "Show me photos of the lake", "找几张湖边的照片")] : []),
    ...(schedulesOf(device).jobs.length
      ? [say(question, "What do you do by yourself this week?", "接下来有哪些定时任务？")]
      : []),
    ...(thingsOf(device).cameras.size ? [say(question, "Is anybody at the front door?", "门口有人吗？")] : []),
    ...(appsOf(device).list.length ? [say(question, "Which apps do I have?", "我有哪些应用？")] : []),
    say(question, "How much space is left on the disk?", "硬盘还剩多少空间？"),
    say(question, "Remind me tomorrow at six to water the plants", "明天下午六点提醒我浇花"),
  ].slice(0, 3);
}

const GREETING =
  /^(?:hi|hello|hey|good (?:morning|afternoon|evening|night)|moin|你好|您好|早上好|下午好|晚上好|早安|晚安|嗨)(?:[\s,，]*(?:there|tolv|everybody|all|again|啊|呀))*[\s!.,。！~]*$/i;
const THANKS =
  /^(?:(?:ok(?:ay)?|great|perfect|cool)[\s,!]+)?(?:(?:many )?thanks?(?: you)?(?: (?:so|very) much| a lot)?|谢谢你?|多谢)[\s!.,。！~]*$/i;
const AGREED =
  /^(?:great|perfect|nice|cool|ok(?:ay)?|good|fine|got it|well done|lol|(?:ha){2,}|太好了|好的?|不错|哈+)[\s!.,。！~]*$/i;
/** To a question that no card has asked. */
const REPLY =
  /^(?:(yes|yeah|yep|sure|go ahead|do it|please do|是的?|可以|行)|no|nope|not now|不用?|不要)(?:[\s,]+(?:please|thanks?|thank you|谢谢))*[\s!.。！]*$/i;
const FAREWELL = /^(?:(?:good ?)?bye(?:[ -]?bye)?|see you(?: later| soon| tomorrow)?|再见|拜拜)[\s!.,。！~]*$/i;
const HOW_ARE_YOU =
  /^(?:(?:hi|hello|hey|你好)[\s,!，！]+)?(?:how are you|how(?:['’]s| is) it going|what(?:['’]s| is) up|你好吗|最近怎么样)/i;
const TRIAL =
  /^(?:(?:this is )?(?:just )?(?:an? )?test(?:ing)?(?:[\s,]*(?:test|[123]|one|two|three))*|测试)[\s!.?,。！？]*$/i;
const SUM =
  /(-?\d+(?:[.,]\d+)?)\s*(\+|-|−|\*|x|×|\/|÷|plus|minus|times|divided by|加|减|乘以?|除以)\s*(-?\d+(?:[.,]\d+)?)/i;

const reckon: Record<string, (a: number, b: number) => number> = {
  "+": (a, b) => a + b,
  "-": (a, b) => a - b,
  "*": (a, b) => a * b,
  "/": (a, b) => a / b,
};
const signOf = (word: string): string =>
  /^(?:\+|plus|加)/.test(word)
    ? "+"
    : /^(?:-|−|minus|减)/.test(word)
      ? "-"
      : /^(?:\/|÷|divided|除)/.test(word)
        ? "/"
        : "*";

/** What people say to whoever they meet. */
export const smallTalk: Skill = (question: Question): Step[] | undefined => {
  const text = question.text.trim();
  if (/^(?:good ?night|晚安)[\s!.。！~]*$/i.test(text)) return [{ say: say(question, "Good night!", "晚安！") }];
  if (GREETING.test(text) || HOW_ARE_YOU.test(text)) {
    return [
      {
        say: say(
          question,
          "Hello! I can look things up in this home: files, meetings, photos, schedules and cameras.",
          "你好！我可以在家里查找文件、会议、照片、定时任务和摄像头。",
        ),
      },
      suggested(canAnswer(question)),
    ];
  }
  if (THANKS.test(text)) return [{ say: say(question, "You’re welcome.", "不客气。") }];
  if (AGREED.test(text))
    return [{ say: say(question, "Tell me if you need anything else.", "还需要什么，随时告诉我。") }];
  const reply = REPLY.exec(text);
  if (reply?.[1]) return limits({ ...question, asked: "do it" });
  if (reply) return [{ say: say(question, "All right.", "好的。") }];
  if (FAREWELL.test(text)) return [{ say: say(question, "See you soon.", "再见。") }];
  if (TRIAL.test(text))
    return [
      { say: say(question, "Your message has arrived. You could ask me this:", "消息收到了。可以这样问我：") },
      suggested(canAnswer(question)),
    ];
  const [, share, whole] = /(\d+(?:\.\d+)?)\s?(?:%|percent) of (\d+(?:\.\d+)?)/i.exec(text) ?? [];
  if (share && whole)
    return [{ say: `${share} % × ${whole} = **${numberOf(question, (Number(share) * Number(whole)) / 100)}**` }];
  const [, a, sign, b] = (/\d\s*-\s*\d+\s*-/.test(text) ? null : SUM.exec(text)) ?? [];
  const isSum = a !== undefined && b !== undefined && sign !== undefined && text.length < 60;
  if (!isSum) return undefined;
  const result = reckon[signOf(sign.toLowerCase())]!(Number(a.replace(",", ".")), Number(b.replace(",", ".")));
  return Number.isFinite(result) ? [{ say: `${a} ${sign} ${b} = **${numberOf(question, result)}**` }] : undefined;
};

const OUTSIDE =
  /\b(?:weather|rain|snow|freez\w*|sunny|temperature(?! in (?:the|my|our)\b)|forecast|news|prices?|cheap\w*|flights?|trains?|restaurants?|(?:on|in|from) the (?:internet|web)|online|google|stocks?|traffic|buy|order|book|rent an?|movie|cinema|capital of|president|population|world cup|who won)\b|天气|下雨|下雪|结冰|气温|新闻|股票|航班|机票|火车|高铁|餐厅|上网|网上|买|订|路况|首都|总统/;
const WRITING =
  /\b(?:write|poem|story|joke|translate|explain|essay|draft|compose|rewrite|song|idea|ideas|advice|recommend|suggest|why)\b|写一|诗|故事|笑话|翻译|解释|作文|起草|歌|建议|推荐|为什么/;
const ACTING =
  /\b(?:delete|remove|move|rename|send|turn (?:on|off)|switch (?:on|off)|call|print|play|pay|share|upload|download|install|clean up|sort|lock|close|heat|set|open (?:the |my |our )?(?:doors?|windows?|garage|gate|blinds|curtains))\b|删除|移动|重命名|发送|打开|关闭|关掉|开灯|关灯|打电话|打印(?!机)|播放|付款|分享|安装|整理|锁/;

const QUESTION = /^(?:what|which|when|where|how|who|whose|is|are|was|were|do|does|did)\b/;

/** Says why something can't be had here, and what can. Nothing was done. */
export function limits(question: Question): Step[] {
  const { asked } = question;
  const why =
    OUTSIDE.test(asked) && !ORDER.test(asked.trim())
      ? say(
          question,
          "I can’t look that up: this simulated home isn’t connected to the internet.",
          "这个我查不到：模拟环境不能上网。",
        )
      : ORDER.test(asked.trim()) || (ACTING.test(asked) && !QUESTION.test(asked.trim()))
        ? say(
            question,
            "I can’t do that in this simulated home, so nothing has changed.",
            "在模拟环境里我无法自己完成这件事，也没有做任何改动。",
          ) + placeOfOrder(question)
        : WRITING.test(asked)
          ? say(
              question,
              "I can’t do that: this simulated home has no language model, so I can’t write or explain anything.",
              "这个我做不到：模拟环境没有语言模型，所以我无法写作或解释。",
            )
          : say(
              question,
              "I found nothing about that in this home, and without a language model I can’t tell you more.",
              "家里没有找到相关内容。模拟环境没有语言模型，所以我也无法用其他方式回答。",
            );
  return [
    { say: `${why} ${say(question, "Here’s what I can answer:", "下面这些我可以回答：")}` },
    suggested(canAnswer(question)),
  ];
}

const ORDER =
  /^(?:please |(?:can|could|would) you (?:please )?)?(?:delete|remove|move|rename|send|turn|switch|call|print|play|pay|share|upload|install|clean|lock|unlock|close|set|start|stop|cancel|pause|water|feed|book|order|buy|reserve|add|put|do it)\b|^(?:请|帮我|麻烦)*(?:把.+)?(?:加到|加入|添加|放点|放首|放一首|删除|删掉|移动|重命名|发送|关掉|关上|打开.*灯|关闭|打印(?!机)|播放|付款|分享|安装|锁|取消|暂停)/;
const COMPOSE =
  /^(?:please |(?:can|could) you )?(?:write|draft|compose|translate|rewrite)\b|^(?:请|帮我)*(?:写一|翻译|起草)/;

/** Orders are no questions: what isn't prepared isn't carried out, and that is said. */
export const orders: Skill = (question: Question): Step[] | undefined =>
  ORDER.test(question.asked.trim()) || COMPOSE.test(question.asked.trim()) ? limits(question) : undefined;

const ABILITIES =
  /\b(?:what can (?:you|i)|who are you|who (?:made|built|created) you|what(?:['’]s| is) your name|what are you|what is tolv|are you (?:an? )?(?:real |an )?(?:ai|robot|human|person)|(?:which|what) (?:language |ai )?model|do you speak|your abilities|help me\b.{0,5}$|^help\b|how do(?:es)? (?:this|you) work|what (?:is|are) (?:this|you) for)|你能做什么|你会什么|你是谁|你叫什么|你可以做什么|你是(?:什么|哪个)模型|你是(?:真人|机器人|AI)|你在(?:做|干)什么|怎么用|^帮助/i;

export const introduction: Skill = (question: Question): Step[] | undefined =>
  ABILITIES.test(question.asked)
    ? [
        {
          say: say(
            question,
            "This home is simulated and has no language model. I can look things up in your files, meetings, photos, schedules, cameras and apps, and set reminders. Try one of these:",
            "这是模拟环境，没有语言模型。我可以查找家里现有的内容：文件、会议、照片、定时任务、摄像头和应用，也可以安排提醒。可以试试：",
          ),
        },
        suggested(canAnswer(question)),
      ]
    : undefined;
