import { isChinese } from "./speaker.ts";

type Message = { role: string; content: string };

const REFUSED = /^(?:no|nothing|skip|rather not|i['’]d rather not.*|not now|以后再说|先不说|跳过|不想说)[.。!！]*$/i;
const VAGUE = /^(?:h+m+|u+m+|er+|well|dunno|i don['’]t know|not sure|嗯+|不知道|随便)[.。…!！]*$/i;
const OWN_NAME = /(?:call me|my name is|叫我|我叫)\s*([\p{L}\p{M}'’-]+)/iu;
/** The same once more, easier to answer. About names there is nothing easier to ask. */
const EASIER: Record<string, [english: string, chinese: string]> = {
  occupation: ["What did you spend most of yesterday on?", "比如昨天你主要在做什么？"],
  workFocus: ["Which chore would you gladly never do again?", "有哪件琐事你再也不想自己做？"],
};

/** What a model makes of an answer, by a few rules. The question is the last one that the system message names. */
export function typedAnswer(messages: readonly Message[]): Record<string, unknown> {
  const system = messages.find(({ role }) => role === "system")?.content ?? "";
  const question = [...system.matchAll(/^question: (\w+)/gm)].at(-1)?.[1] ?? "occupation";
  const answer = (messages.findLast(({ role }) => role === "user")?.content ?? "").trim();
  const nothing = { profile: {}, skipped: [], ack: "", next: "", reply: "", follow_up: "" };
  if (REFUSED.test(answer)) return { ...nothing, skipped: [question], intent: "refused" };
  if (VAGUE.test(answer)) {
    const [english, chinese] = EASIER[question] ?? ["", ""];
    return { ...nothing, intent: "vague", follow_up: isChinese(answer) ? chinese : english };
  }
  const name = OWN_NAME.exec(answer)?.[1];
  const profile = name && question !== "assistantName" ? { userName: name } : { [question]: answer };
  return { ...nothing, profile, intent: "answered" };
}
