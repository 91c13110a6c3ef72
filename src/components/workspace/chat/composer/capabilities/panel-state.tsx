import { Button } from "#src/components/ui/button.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/chat.ts";

type PanelStateProps = { value: readonly unknown[] | undefined; hasFailed: boolean; retry: () => void; empty: string };

/** In place of a panel's rows. */
export function PanelState({ value, hasFailed, retry, empty }: PanelStateProps) {
  const { t } = useTranslation("chat");
  const { t: common } = useTranslation();
  if (value?.length === 0) return <p className="px-2.5 py-2 text-small text-secondary">{empty}</p>;
  if (value) return null;
  if (!hasFailed)
    return [1, 2, 3].map((row) => (
      <div key={row} className="px-2.5 py-2">
        <Skeleton className="h-4 w-2/5" />
        <Skeleton className="mt-1.5 h-3 w-4/5" />
      </div>
    ));
  return (
    <div className="px-2.5 py-2 text-small text-secondary">
      <p>{t("capabilities.notLoaded")}</p>
      <Button variant="outline" size="sm" className="mt-2" onClick={retry}>
        {common("retry")}
      </Button>
    </div>
  );
}
