import { t } from "#src/i18n/content.ts";
import { changeFailureText, LocalServerError } from "#src/services/local-server/index.ts";

const WORDS = { 60_020: "ejectNotMounted", 60_021: "ejectBusy", 60_022: "ejectGeneric" } as const;

export function externalEjectErrorMessage(error: unknown): string {
  const code = error instanceof LocalServerError ? error.code : undefined;
  const word = WORDS[code as keyof typeof WORDS] as (typeof WORDS)[keyof typeof WORDS] | undefined;
  if (!word) console.warn("[context-library] a disk couldn't be ejected:", error);
  return changeFailureText(error, t(`content:externalSpaces.${word ?? "ejectGeneric"}`));
}
