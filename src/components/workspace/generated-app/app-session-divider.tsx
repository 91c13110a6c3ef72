import { useTranslation } from "#src/i18n/index.ts";
import { DividerLine } from "../chat-content/divider-line.tsx";
import { dividerLabelKey, type DividerReason } from "./divider-reason.ts";

/** From here on an app has a new chat; the earlier one is kept. */
export function AppSessionDivider({ reason }: { reason: DividerReason }) {
  const { t } = useTranslation();
  return (
    <DividerLine data-testid="app-session-divider" data-reason={reason}>
      {t(dividerLabelKey(reason))}
    </DividerLine>
  );
}
