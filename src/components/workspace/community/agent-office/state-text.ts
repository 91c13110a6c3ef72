import type { TFunction } from "i18next";
import type { OfficeAgent } from "./domain/office-agent.ts";

/** What an agent is at, in the user's words. */
export const officeStateText = (
  t: TFunction<"community">,
  { state, toolName }: Pick<OfficeAgent, "state" | "toolName">,
) =>
  state === "tool" && !toolName ? t("office.state.toolUnnamed") : t(`office.state.${state}`, { tool: toolName ?? "" });
