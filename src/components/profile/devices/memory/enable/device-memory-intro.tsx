import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { IntroPreview } from "./intro-preview.tsx";

const PROMISES = ["noted", "never", "kept", "yours"] as const;

type Props = {
  onEnable: () => void;
  disabled?: boolean | undefined;
  busy?: boolean | undefined;
  /** Stands beside the one that switches it on. */
  otherWay?: ReactNode;
};

/** What a memory is good for and what it notes, before it notes anything. */
export function DeviceMemoryIntro({ onEnable, disabled, busy, otherWay }: Props) {
  const { t } = useTranslation("memory");
  return (
    <div className="flex flex-col gap-6">
      <div className="grid items-center gap-6 md:grid-cols-2">
        <div className="flex flex-col items-start gap-3">
          <h2 className="text-title font-semibold text-balance">{t("intro.title")}</h2>
          <p className="text-small text-secondary">{t("intro.body")}</p>
          <div className="mt-1 flex flex-wrap gap-2">
            <Button disabled={disabled} busy={busy} onClick={onEnable}>
              {t("intro.enable")}
            </Button>
            {otherWay}
          </div>
        </div>
        <IntroPreview />
      </div>
      <dl className="grid gap-x-6 border-t border-line text-footnote sm:grid-cols-[auto_1fr]">
        {PROMISES.map((promise) => (
          <div
            key={promise}
            className="col-span-full grid border-b border-line py-2.5 last:border-b-0 sm:grid-cols-subgrid"
          >
            <dt className="font-medium">{t(`intro.disclosure.${promise}`)}</dt>
            <dd className="text-secondary">{t(`intro.disclosure.${promise}Text`)}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}
