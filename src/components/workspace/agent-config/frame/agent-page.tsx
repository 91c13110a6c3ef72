import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";

function BackButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return (
    <Button
      variant="ghost"
      size="toolbar-icon"
      className="-ml-10 shrink-0 -outline-offset-3 max-md:-ml-2"
      aria-label={t("back")}
      onClick={onClick}
    >
      <ArrowLeft />
    </Button>
  );
}

type AgentPageProps = {
  title: string;
  /** The way back from a page within the page. */
  onBack?: () => void;
  /** What can be done with the whole page. */
  actions?: ReactNode;
  /** One sentence on what the page is about. */
  intro?: ReactNode;
  /** It brings its own column, and scrolls by itself. */
  plain?: boolean;
  children: ReactNode;
};

/** One page of an agent's settings. */
export const AgentPage = ({ title, onBack, actions, intro, plain = false, children }: AgentPageProps) => (
  <>
    {/* The way out of the window stands at the right of the title. */}
    <div className="mx-auto flex h-16 w-full max-w-180 shrink-0 items-center gap-3 px-10 max-md:px-6.5 lg:max-[1150px]:pr-16">
      {onBack && <BackButton onClick={onBack} />}
      <h2 className="min-w-0 flex-1 truncate text-title font-semibold">{title}</h2>
      {actions}
    </div>
    {plain ? (
      children
    ) : (
      // Room for a scrollbar on both sides, so that long and short pages stand in the same place as their title.
      <div className="min-h-0 flex-1 overflow-y-auto px-[calc(2.5rem-var(--scrollbar,0px))] [scrollbar-gutter:stable_both-edges] max-md:px-[calc(1.625rem-var(--scrollbar,0px))]">
        <div className="mx-auto w-full max-w-160 pt-1 pb-10">
          {intro && <p className="mb-4 text-small text-secondary wrap-anywhere">{intro}</p>}
          {children}
        </div>
      </div>
    )}
  </>
);
