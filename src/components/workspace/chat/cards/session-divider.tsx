import { useTranslation } from "#src/i18n/index.ts";

/** From here on the agent no longer has in mind what stands above. */
export function SessionDivider({ at }: { at: string }) {
  const { t } = useTranslation("chat");
  return (
    <p className="flex items-center gap-3 py-3 text-caption text-tertiary before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      {t("misc.contextCleared")} {at}
    </p>
  );
}
