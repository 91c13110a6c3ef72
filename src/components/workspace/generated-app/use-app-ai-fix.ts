import { useNavigate } from "@tanstack/react-router";
import { endOf } from "#shared/cut.ts";
import { offerLandingPrompt } from "#src/components/workspace/chat/index.ts";
import { t } from "#src/i18n/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

export const LOG_LINES = 200;
const LOG_TAIL_CHARS = 4000;

export function buildAiFixPrompt(displayName: string, logs: string): string {
  const tail = endOf(logs, LOG_TAIL_CHARS).trim();
  return tail
    ? t("apps:fixPrompt", { name: displayName, logs: tail })
    : t("apps:fixPromptNoLogs", { name: displayName });
}

/** Leads to a new chat that holds the question and the end of the app's log. Nothing is sent. */
export function useNasAppAiFix() {
  const navigate = useNavigate();
  return async (
    client: LocalServerClient | undefined,
    name: string,
    displayName: string,
    /** What has been read already. */
    log?: string,
  ): Promise<void> => {
    const logs = log ?? (await client?.getNasAppLogs(name, LOG_LINES).catch(() => ""));
    const prompt = buildAiFixPrompt(displayName, logs ?? "");
    offerLandingPrompt(prompt);
    await navigate({ to: "/workspace/chat", search: { prompt } });
  };
}
