import type { TFunction } from "i18next";
import type { OfficeAgent } from "./domain/office-agent.ts";

/** What an agent is at, in the user's words. */
export const officeStateText = (
  t: TFunction<"community">,
  { state, toolName }: Pick<OfficeAgent, "state" | "toolName">,
) =>
  state === "tool" && !toolName ? t("office.state.toolUnnamed") : t(`office.state.${state}`, { tool: toolName ?? "" });

const activities = [
  "gaming",
  "billiards",
  "basketball",
  "dining",
  "guitar",
  "meeting",
  "lounge",
  "coffee",
  "phone",
  "treadmill",
  "workout",
  "barbell",
  "smoke",
  "restroom",
] as const;

/** What a figure does while its agent has nothing to do. */
export function officeActivityText(t: TFunction<"community">, activity: string | undefined): string {
  const known = activities.find((one) => one === activity);
  return t(known ? `office.actions.${known}` : "office.state.idle");
}
