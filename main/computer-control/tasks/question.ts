import { computerTexts } from "../texts.ts";
import { visibleText } from "../visible-text.ts";
import type { ComputerTaskPlan } from "./plan.ts";

/** All that the user has to know of a task, in the host's own words. What the agent wrote stands only in the box. */
export function taskQuestion({ request, payload, target, permissions }: ComputerTaskPlan, locale: string) {
  const texts = computerTexts(locale).tasks;
  const { action, arguments: given, script } = payload;
  const until = new Date(request.expires_at).toLocaleTimeString(locale.replaceAll("_", "-"), { timeStyle: "short" });
  const seconds = String(request.timeout_ms / 1000);
  const isShell = action === "shell";
  const facts = [
    texts.consequences[action],
    ...(permissions.includes("private_read") ? [texts.isPrivate] : []),
    "",
    ...(isShell
      ? [
          texts.startsIn.replace("{folder}", () => visibleText(request.cwd)),
          texts.stopsAfter.replace("{seconds}", seconds),
        ]
      : []),
    texts.silence.replace("{time}", until),
  ];
  const lines = [
    target?.path,
    given.url && `→ ${given.url}${given.recipient ? ` (${given.recipient})` : ""}`,
    given.query !== undefined && `“${given.query}”`,
  ].filter((line) => typeof line === "string");
  const content = given.content === undefined ? [] : ["", given.content];
  return {
    kind: "warning" as const,
    title: computerTexts(locale).title,
    message: texts.wants[action],
    detail: facts.join("\n"),
    text: visibleText(isShell ? (script ?? "") : [...lines, ...content].join("\n")),
    buttons: [texts.refuse, isShell ? texts.run : texts.allow] as const,
  };
}
