import type { t } from "#src/i18n/chat.ts";
import type { ToolRecord } from "#src/utils/chat/timeline/records.ts";
import { timelineStatusRank } from "#src/utils/chat/timeline/status-rank.ts";
import type { ToolGroupHeading } from "#src/utils/chat/timeline/views/tool-groups.ts";
import { type ToolAction, toolLabelView } from "#src/utils/chat/timeline/views/tool-label.ts";
import { getToolDisplayName, getToolSemanticLabel, knownToolOf } from "#src/utils/chat/timeline/views/tool-names.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";

type Translate = typeof t;

export type ToolState = "running" | "done" | "failed" | "stopped";

const STOPPED = new Set(["aborted", "cancelled", "interrupted"]);

/** What became of a call. In a turn that has ended nothing runs any more. */
export function toolStateOf(status: string, terminal: boolean): ToolState {
  if (STOPPED.has(status)) return "stopped";
  const rank = timelineStatusRank(status);
  if (rank === 3) return "failed";
  return rank < 2 && !terminal ? "running" : "done";
}

/** The user hasn't let it happen on this computer. That is no failure. */
export const isDeclined = ({ name, output = "" }: ToolRecord): boolean =>
  name.startsWith("computer_ps") && /"state"\s*:\s*"denied"/.test(output.slice(0, 4000));

/** What a call is doing, did or couldn't do. */
export function toolTitle(tool: ToolRecord, state: ToolState, translate: Translate): string {
  const nameOf = (name: string) => {
    const known = knownToolOf(name);
    if (known && (state === "running" || state === "stopped")) return translate(`chat:toolsRunning.${known}`);
    if (known && state === "failed") return translate(`chat:toolsFailed.${known}`);
    return getToolDisplayName(name, translate);
  };
  const actionText = (action: ToolAction) =>
    "count" in action
      ? translate(`chat:toolActions.${action.kind}`, { count: action.count })
      : translate(`chat:toolActions.${action.kind}`);
  // Some producers name a call by all that it was given.
  return redactConnectorSecretText(
    getToolSemanticLabel(tool.name, tool.args, translate) ??
      toolLabelView(tool, nameOf, translate("chat:toolActions.runScript"), actionText),
  );
}

/** How a call ended, in a word, where its title doesn't say it. */
export function toolEnding(
  tool: ToolRecord,
  title: string,
  state: ToolState,
  translate: Translate,
): string | undefined {
  if (isDeclined(tool)) return translate("chat:activity.toolDeclined");
  if (state === "stopped") return translate("chat:activity.toolStopped");
  if (state !== "failed") return undefined;
  const known = knownToolOf(tool.name);
  return known && title === translate(`chat:toolsFailed.${known}`) ? undefined : translate("chat:activity.toolFailed");
}

export function groupHeadingText(heading: ToolGroupHeading, translate: Translate): string {
  const { toolType, count, running, sourceLabel: label } = heading;
  if (!toolType) return translate(running ? "chat:activity.usingSource" : "chat:activity.usedSource", { label });
  if (running) {
    const action = translate(`chat:activity.toolActionRunning.${toolType}`);
    return translate("chat:activity.toolGroupTypedRunning", { action });
  }
  const action = translate(`chat:activity.toolAction.${toolType}`);
  return count > 1
    ? translate("chat:activity.toolGroupTypedDoneTimes", { action, count })
    : translate("chat:activity.toolGroupTypedDone", { action });
}
