import { plainAnswer } from "#shared/plain-answer.ts";
import { isOneOf, isRecord, readJson } from "#shared/readers.ts";
import { givenName, introducedName } from "#shared/said-name.ts";
import { desktop } from "#src/utils/desktop.ts";
import { resolveCloudBaseForQcap } from "#src/utils/session/index.ts";
import { getAiAccessToken } from "../account/index.ts";
import { answersIn, GUIDE_QUESTIONS, type GuideQuestion, type GuideStep, questionsIn } from "./profile-update.ts";

const MODEL = "guide-lite";
const TIMEOUT_MS = 12_000;
const MOST_BYTES = 256 * 1024;
const MOST_TURNS = 8;
const INTENTS = ["answered", "refused", "vague"] as const;

export const TYPED_CONTRACT = `Answer with one JSON object and nothing else:
"profile": what the user has said about "userName", "assistantName", "occupation" or "workFocus", in the user's own words. Leave out what wasn't said.
"skipped": those of the four questions that the user doesn't want to answer, or not now.
"intent": "answered", "refused" or "vague".
"ack": one short sentence that shows that you have understood.
"next": the question that comes next, or "done".
"reply": your reply, which leads into that question.
"follow_up": for a vague answer, one easier question about the same thing.`;

export type GuideTurn = { role: "user" | "assistant"; text: string };

/** What a model makes of a typed answer. */
export type TypedGuideAnswer = {
  profile: Partial<Record<GuideQuestion, string>>;
  skipped: GuideQuestion[];
  intent: (typeof INTENTS)[number];
  ack: string;
  next: GuideStep | "";
  reply: string;
  followUp: string;
};

type Asked = {
  instructions: string;
  /** Names the question, and how the answer has to be written. */
  hint: string;
  history: readonly GuideTurn[];
  text: string;
  /** Stands last, where it counts most. */
  languageDirective?: string;
};

/** Fails on any problem; the device then judges the answer itself. */
export async function interpretTypedGuideAnswer(asked: Asked): Promise<TypedGuideAnswer> {
  const base = resolveCloudBaseForQcap();
  const token = await getAiAccessToken().catch(() => "");
  if (!base || !token) throw new Error("onboarding typed brain unauthorized");
  const begun = performance.now();
  const passed = () => Math.round(performance.now() - begun);
  try {
    const { status, body } = await post(`${base}/ai/v1/chat/completions`, token, JSON.stringify(requestOf(asked)));
    if (status < 200 || status > 299) throw new Error(`onboarding typed brain HTTP ${status}`);
    const result = parseResult(contentOf(body));
    if (!result) throw new Error("onboarding typed brain invalid output");
    const { profile, skipped, intent } = result;
    console.info("[onboarding-typed] interpreted", passed(), Object.keys(profile), skipped.length, intent);
    return result;
  } catch (error) {
    console.warn("[onboarding-typed] failed", passed(), error instanceof Error ? error.message : "unknown");
    throw error;
  }
}

const requestOf = ({ instructions, hint, history, text, languageDirective = "" }: Asked) => ({
  model: MODEL,
  stream: false,
  temperature: 0.4,
  max_tokens: 400,
  thinking: { type: "disabled" },
  response_format: { type: "json_object" },
  messages: [
    { role: "system", content: [instructions, TYPED_CONTRACT, hint, languageDirective].filter(Boolean).join("\n\n") },
    ...history.slice(-MOST_TURNS).map((turn) => ({ role: turn.role, content: turn.text })),
    { role: "user", content: text },
  ],
});

async function post(url: string, token: string, body: string): Promise<{ status: number; body: string }> {
  const headers = { "Content-Type": "application/json", Authorization: `Bearer ${token}` };
  const host = desktop();
  if (host?.netFetch) {
    const wish = { url, method: "POST", headers, body, timeoutMs: TIMEOUT_MS, maxBytes: MOST_BYTES } as const;
    return host.netFetch(wish);
  }
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const answer = await fetch(url, { method: "POST", headers, body, signal, credentials: "omit" });
  return { status: answer.status, body: await answer.text() };
}

function contentOf(body: string): string {
  const choices = readJson(body, (value) => (isRecord(value) ? value["choices"] : undefined));
  const first: unknown = Array.isArray(choices) ? choices[0] : undefined;
  const message = isRecord(first) ? first["message"] : undefined;
  return isRecord(message) && typeof message["content"] === "string" ? message["content"] : "";
}

const textIn = (given: unknown): string => (typeof given === "string" ? given : "");

export function parseResult(content: string): TypedGuideAnswer | null {
  const bare = content
    .trim()
    .replace(/^```(?:json)?\s*/i, "")
    .replace(/```$/, "")
    .trim();
  const given = readJson(bare, (value) => (isRecord(value) ? value : undefined));
  if (!given) return null;
  const profile = isRecord(given["profile"]) ? answersIn(given["profile"]) : {};
  const skipped = questionsIn(given["skipped"]);
  const supposed = Object.keys(profile).length ? "answered" : skipped.length ? "refused" : "vague";
  const next = given["next"];
  return {
    profile,
    skipped,
    intent: isOneOf(INTENTS, given["intent"]) ? given["intent"] : supposed,
    ack: textIn(given["ack"]),
    next: next === "done" || isOneOf(GUIDE_QUESTIONS, next) ? next : "",
    reply: textIn(given["reply"]),
    followUp: textIn(given["follow_up"]),
  };
}

/** The same without a model. Undefined for what only the device may judge. */
export function plainTypedAnswer(text: string, step: GuideQuestion): TypedGuideAnswer | undefined {
  const plain = plainAnswer(text);
  const userName = plain ? undefined : introducedName(text, step === "userName");
  const assistantName = plain ? undefined : givenName(text);
  if (!plain && !userName && !assistantName) return undefined;
  return {
    profile: { ...(userName && { userName }), ...(assistantName && { assistantName }) },
    skipped: plain === "refused" ? [step] : [],
    intent: plain ?? "answered",
    ack: "",
    next: "",
    reply: "",
    followUp: "",
  };
}

/** How a closing begins, after which a question would come as a surprise. */
const WRAP_UP = /^\s*(?:that['’]s all|we['’]re done|all set|to sum up|in summary|总之|好了，?就这些|都记下了)/i;

/** The model's own way into the next question, if it asks just what the device wants to know. */
export function typedBridgeReply(
  reply: string,
  modelNext: GuideStep | "",
  deviceNext: GuideStep | undefined,
  language = "en",
): string {
  if (!deviceNext || deviceNext === "done" || deviceNext !== modelNext) return "";
  const limit = /^(?:zh|ja|th|lo|km|my)\b/i.test(language) ? 120 : 200;
  const trimmed = reply.trim();
  const isQuestion = /[？?]/.test(trimmed) && !/[\n\r#*`]/.test(trimmed);
  const isFitting = trimmed.length >= 4 && trimmed.length <= limit && isQuestion && !WRAP_UP.test(trimmed);
  return isFitting ? trimmed : "";
}
