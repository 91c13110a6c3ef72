import { fillText, hostLanguage, hostTexts } from "#shared/host-texts/host-texts.ts";
import { visibleText } from "../visible-text.ts";
import type { ComputerTaskPlan } from "./plan.ts";

/** All that the user has to know of a task, in the host's own words. What the agent wrote stands only in the box. */
export function taskQuestion({ request, payload, target, permissions }: ComputerTaskPlan, locale: string) {
  const texts = hostTexts(locale).computer.tasks;
  const { action, arguments: given, script } = payload;
  // To 24, as all clocks of the pages.
  const clock = { hour: "2-digit", minute: "2-digit", hourCycle: "h23" } as const;
  const until = new Date(request.expires_at).toLocaleTimeString(hostLanguage(locale), clock);
  const seconds = request.timeout_ms / 1000;
  const isShell = action === "shell";
  const facts = [
    texts.consequences[action],
    ...(permissions.includes("private_read") ? [texts.isPrivate] : []),
    "",
    ...(isShell
      ? [fillText(texts.startsIn, { folder: visibleText(request.cwd) }), fillText(texts.stopsAfter, { seconds })]
      : []),
    fillText(texts.silence, { time: until }),
  ];
  const lines = [
    target?.path,
    given.url && `→ ${given.url}${given.recipient ? ` (${given.recipient})` : ""}`,
    given.query !== undefined && fillText(texts.quoted, { text: given.query }),
  ].filter((line) => typeof line === "string");
  const content = given.content === undefined ? [] : ["", given.content];
  return {
    kind: "warning" as const,
    title: hostTexts(locale).computer.title,
    message: texts.wants[action],
    detail: facts.join("\n"),
    text: visibleText(isShell ? (script ?? "") : [...lines, ...content].join("\n")),
    buttons: isShell ? ([texts.dontRun, texts.run] as const) : ([texts.refuse, texts.allow] as const),
  };
}
