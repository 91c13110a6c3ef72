import type { TFunction } from "i18next";
import { toolTitle } from "#src/components/workspace/chat/timeline/tool-texts.ts";
import { t as chatText } from "#src/i18n/chat.ts";
import { knownToolOf } from "#src/utils/chat/timeline/views/tool-names.ts";
import type { OfficeAgent } from "./domain/office-agent.ts";

/** What an agent is at, in the user's words. Its tools are called as in the chat. */
export function officeStateText(
  t: TFunction<"community">,
  { state, toolName }: Pick<OfficeAgent, "state" | "toolName">,
): string {
  if (state !== "tool") return t(`office.state.${state}`);
  if (!toolName) return t("office.state.toolUnnamed");
  const tool = toolTitle({ name: toolName, status: "running" }, "running", chatText);
  return knownToolOf(toolName) ? tool : t("office.state.tool", { tool });
}

const activities = {
  gaming: "actions.gaming",
  billiards: "actions.billiards",
  basketball: "actions.basketball",
  dining: "actions.dining",
  guitar: "actions.guitar",
  meeting: "actions.meeting",
  lounge: "actions.lounge",
  coffee: "actions.coffee",
  phone: "actions.phone",
  running: "actions.treadmill",
  treadmill: "actions.treadmill",
  escape: "actions.treadmill",
  workout: "actions.workout",
  barbell: "actions.barbell",
  smoke: "actions.smoke",
  smoking: "actions.smoke",
  restroom: "actions.restroom",
  delivery: "events.delivery",
  "window-gazing": "events.rain",
  "pet-cat": "events.strayCat",
  whiteboard: "events.inspiration",
  "night-snack": "events.nightSnack",
} as const;

/** What a figure does while its agent has nothing to do. */
export function officeActivityText(t: TFunction<"community">, activity = ""): string {
  const known = Object.hasOwn(activities, activity) && activities[activity as keyof typeof activities];
  return t(known ? `office.${known}` : "office.state.idle");
}
