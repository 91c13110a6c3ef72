import { t } from "#src/i18n/schedule.ts";

/** What devices put before a reason that the agent itself has given. */
export const VERDICT_ERROR_PREFIX = "Task failed: ";

type FailureKey =
  | "generic"
  | "emptyResponse"
  | "scriptFailed"
  | "blocked"
  | "channelUnavailable"
  | "modelNotConfigured"
  | "noTarget"
  | "deliveryFailed"
  | "insufficientCredits"
  | "network"
  | "rateLimited"
  | "upstream"
  | "timeout";
export type FailureClass = { key: FailureKey; params?: { code: string } };

const GENERIC: FailureClass = { key: "generic" };
const OFF = "(?:not configured|not enabled|disabled)";
const SPENT = "(?:insufficient|empty|exhausted|zero|too low|not enough)";
/** Both close together, within one statement. */
const near = (one: string, other: string, within: number) => `${one}[^;\n]{0,${within}}${other}`;
const either = (...patterns: string[]) => new RegExp(patterns.join("|"), "i");
const number = (...numbers: number[]) => `(?<!\\d)(?:${numbers.join("|")})(?!\\d)`;

/** The first that fits decides: a delivery that failed for too many requests is a delivery that failed. */
const CLASSES: readonly [RegExp, FailureKey][] = [
  [either("empty response", "produced no", "executed no tools", "no response generated"), "emptyResponse"],
  [/script exited with code\s*(-?\d+)/i, "scriptFailed"],
  [either("\\bblocked\\b", "injection", "threat pattern", "safety scanner"), "blocked"],
  [
    either("unknown platform", near("(?:platform|channel)", OFF, 80), near(OFF, "(?:platform|channel)", 80)),
    "channelUnavailable",
  ],
  [either("model (?:is )?not configured", "no model configured", "model_not_configured"), "modelNotConfigured"],
  [either(near("(?:provider|api key|credentials?)", "(?:not configured|missing)", 80)), "generic"],
  [either("no delivery target"), "noTarget"],
  [
    either(
      "delivery?\\b.{0,1000}(?:fail|error)",
      "deliver\\b.{0,1000}(?:fail|error)",
      "deliver to",
      "session persist failed",
      "gateway config",
    ),
    "deliveryFailed",
  ],
  [
    either(
      number(402),
      "insufficient[_ ]credits",
      "user_credits_insufficient",
      near("credit balance", SPENT, 40),
      near(SPENT, "credit balance", 40),
    ),
    "insufficientCredits",
  ],
  [either("credit balance"), "generic"],
  [
    either(
      "temporary failure in name resolution",
      "name or service not known",
      "nodename nor servname",
      "connecterror",
      "getaddrinfo",
      "\\bdns\\b",
      "network is unreachable",
      "connection (?:refused|reset|aborted|error)",
      "read tcp",
      "^eof$",
      near("(?:http|response|connection|socket|tcp)", "\\beof\\b", 80),
    ),
    "network",
  ],
  [either("rate[ _-]?limit", number(429), "too many requests"), "rateLimited"],
  [either("\\bquota\\b"), "generic"],
  [either(number(502, 503, 504), "temporarily unavailable", "overloaded"), "upstream"],
  [either("idle for", "timed out", "timeout", "context deadline exceeded"), "timeout"],
  [either("retries? (?:exhausted|exceeded|left)"), "generic"],
  [either("api error", "model error", "inference"), "generic"],
];

/** Why a run has failed, as far as its reason tells. Undefined for words that nobody knows. */
export function classifyRunFailure(reason: string): FailureClass | undefined {
  const text = reason.trim();
  if (!text) return GENERIC;
  for (const [pattern, key] of CLASSES) {
    const found = pattern.exec(text);
    if (found) return key === "scriptFailed" ? { key, params: { code: found[1]! } } : { key };
  }
  return undefined;
}

/** Whether the cloud has refused the run for want of credits. Others may speak of credits, too. */
export const isOutOfCredits = (reason: string | undefined): boolean =>
  /\b(?:user_credits_insufficient|insufficient_credits)\b/i.test(reason ?? "");

/** The sentence under a run that has failed. Words of the device are never shown, those of the agent are. */
export function runFailureText(reason: string | undefined, fromAgent: boolean): string {
  const given = reason?.trim() ?? "";
  const hasPrefix = given.startsWith(VERDICT_ERROR_PREFIX.trim());
  const text = hasPrefix ? given.slice(VERDICT_ERROR_PREFIX.trim().length).trim() : given;
  const known = classifyRunFailure(text);
  if (!known && (fromAgent || hasPrefix)) return text;
  const { key, params } = known ?? GENERIC;
  return t(`schedule:failure.${key}`, { code: "", ...params });
}
