import { t } from "#src/i18n/agent.ts";
import { deviceFailureText } from "#src/services/local-server/index.ts";

/** An error whose words are meant for the user. */
export class PlainError extends Error {
  override readonly name = "PlainError";
}

/** Why the user's words are still unsaved. */
export const saveFailureText = (error: unknown): string =>
  error instanceof PlainError ? error.message : (deviceFailureText(error) ?? t("agent:config.saveFailed"));
