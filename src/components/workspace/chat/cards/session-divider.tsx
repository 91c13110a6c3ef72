import { useTranslation } from "#src/i18n/chat.ts";
import { DividerLine } from "../../chat-content/divider-line.tsx";

/** From here on the agent no longer has in mind what stands above. */
export function SessionDivider({ at }: { at: string }) {
  const { t } = useTranslation("chat");
  return (
    <DividerLine>
      {t("misc.contextCleared")} {at}
    </DividerLine>
  );
}
