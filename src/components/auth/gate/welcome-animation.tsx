import { useTranslation } from "#src/i18n/onboarding.ts";
import { ParticleFigure } from "#src/components/onboarding/figure/particle-figure.tsx";
import { Mark } from "#src/components/ui/mark.tsx";

/** The brand, the figure and the greeting. They arrive one after the other while the paper can already be used. */
export function DesktopWelcomeAnimation({ busy }: { busy: boolean }) {
  const { t } = useTranslation("onboarding");
  return (
    <section className="dark relative hidden flex-col overflow-hidden px-12 pb-11 text-dusk-text lg:flex">
      <div className="window-drag -ml-6 flex h-18 shrink-0 items-center gap-2.5 text-footnote font-semibold">
        <Mark className="text-dusk-tile" />
        Morvane Tolv
      </div>
      <ParticleFigure
        state={busy ? "thinking" : "idle"}
        className="absolute top-[47%] left-1/2 w-[min(64vh,84%)] -translate-1/2 text-dusk-tile"
      />
      <div className="relative mt-auto motion-safe:motion-pop motion-safe:[--from:0_12px] motion-safe:[animation-duration:700ms] motion-safe:[animation-delay:120ms]">
        <h1 className="text-[2.5rem]/11 font-semibold tracking-(--tracking-display)">{t("desktopUi.subtitle")}</h1>
        <p className="mt-2.5 text-body text-dusk-text-quiet">{t("desktopUi.promise")}</p>
      </div>
    </section>
  );
}
