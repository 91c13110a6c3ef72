import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "./button.tsx";
import { cn } from "./class-names.ts";
import { useDeviceBack } from "./use-device-back.ts";

type TryAgainProps = { text: string; onRetry: () => void; busy?: boolean; className?: string };

/** Says beside what is there that something of it couldn't be read. A whole view without content is `DataUnavailableState`. */
export function TryAgain({ text, onRetry, busy = false, className }: TryAgainProps) {
  const { t } = useTranslation();
  useDeviceBack(onRetry);
  return (
    <p role="status" className={cn("flex items-center gap-3 text-footnote text-secondary", className)}>
      {text}
      <Button variant="outline" size="sm" busy={busy} onClick={onRetry}>
        {t("retry")}
      </Button>
    </p>
  );
}
