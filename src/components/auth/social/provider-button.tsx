import type { MouseEvent, ReactNode } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "#src/components/ui/button.tsx";

type ProviderButtonProps = {
  icon: ReactNode;
  label: string;
  /** Said while the user answers on the provider's own page. */
  waiting: string;
  isWaiting: boolean;
  onStart: () => void;
  onCancel: () => void;
};

/** Signs in on the page of an outside provider. Pressed again, it ends the wait for the answer. */
export function ProviderButton({ icon, label, waiting, isWaiting, onStart, onCancel }: ProviderButtonProps) {
  const { t } = useTranslation();
  const press = ({ detail }: MouseEvent) => {
    if (!isWaiting) onStart();
    // The second half of a double click still means the start.
    else if (detail < 2) onCancel();
  };
  return (
    <Button
      variant={isWaiting ? "secondary" : "outline"}
      size="lg"
      className={isWaiting ? "justify-between px-4 text-footnote" : undefined}
      onClick={press}
    >
      {isWaiting ? (
        <>
          <span role="status" className="min-w-0 truncate font-normal text-secondary">
            {waiting}
          </span>
          {t("cancel")}
        </>
      ) : (
        <>
          {icon}
          {label}
        </>
      )}
    </Button>
  );
}
