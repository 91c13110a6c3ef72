import { GhostButton } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/memory.ts";

type Props = { list: { loading: boolean; failed: boolean; exhausted: boolean; loadMore: () => void } };

/** What stands below a list that may go on. */
export function ListEnd({ list: { loading, failed, exhausted, loadMore } }: Props) {
  const { t } = useTranslation("memory");
  if (loading)
    return (
      <li role="status" className="py-2 text-footnote text-tertiary">
        {t("history.loading")}
      </li>
    );
  if (exhausted && !failed) return null;
  return (
    <li className="flex items-center gap-3 py-2 text-footnote text-secondary">
      {failed && <span role="alert">{t("history.failed")}</span>}
      <GhostButton onClick={loadMore}>{failed ? t("history.retry") : t("history.loadMore")}</GhostButton>
    </li>
  );
}
