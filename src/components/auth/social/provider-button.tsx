import type { ReactNode } from "react";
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

/** Signs in on the page of an outside provider. */
export function ProviderButton({ icon, label, waiting, isWaiting, onStart, onCancel }: ProviderButtonProps) {
  const { t } = useTranslation();
  if (!isWaiting) {
    return (
      <Button variant="outline" size="lg" onClick={onStart}>
        {icon}
        {label}
      </Button>
    );
  }
  return (
    <div className="flex h-10 items-center gap-3 rounded-control bg-fill pr-1 pl-4 text-footnote text-secondary">
      <p role="status" className="min-w-0 flex-1 truncate">
        {waiting}
      </p>
      <Button variant="ghost" size="sm" onClick={onCancel}>
        {t("cancel")}
      </Button>
    </div>
  );
}
