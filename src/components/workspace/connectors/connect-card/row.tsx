import { Check, LoaderCircle, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { ConnectorBrandIcon } from "#src/components/profile/connectors/brand-icon.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { ConnectCardRowView } from "./view.ts";

type ConnectCardRowProps = {
  row: ConnectCardRowView;
  name: string;
  title: string;
  /** What the service is good for. */
  purpose: string;
  /** Why it can't be had here. */
  refusal?: string | undefined;
  /** The only one of its card: its button is the card's. */
  single: boolean;
  /** The maker of the card may leave its buttons out. */
  offered: { available: boolean; disabled: boolean };
  onPrimary: () => void;
  onReopen?: () => void;
  onCancel?: (() => void) | undefined;
};

/** One service of the card: what it is for, how far it has come, and the one way on. */
export function ConnectCardRow(props: ConnectCardRowProps) {
  const { row, name, title, purpose, refusal, single, offered, onPrimary, onReopen, onCancel } = props;
  const { t } = useTranslation(["connections", "common"]);
  const { target, state, line, primary, reopen, status, pill } = row;
  const isBadEnd = state === "failed" || state === "cancelled" || state === "expired";
  return (
    <li data-connect-target={target} className="flex flex-wrap items-center gap-x-3 gap-y-2 px-[15px] py-3">
      <ConnectorBrandIcon providerId={target} name={name} className="size-9" />
      <div className="min-w-32 flex-1">
        <div className="font-medium text-primary wrap-anywhere">
          <bdi>{title}</bdi>
        </div>
        <div
          role={isBadEnd ? "alert" : undefined}
          className={cn("text-footnote", isBadEnd ? "flex items-start gap-1.5 text-warning" : "text-tertiary")}
        >
          {isBadEnd && <TriangleAlert aria-hidden className="mt-[3px] size-3.5 shrink-0" />}
          {line === "purpose" ? purpose : line === "unavailable" ? refusal : t(`card.line.${line}`)}
        </div>
      </div>
      <div className="ml-auto flex items-center gap-2">
        {status ? (
          <Ended>{t(`card.status.${status}`)}</Ended>
        ) : (
          <>
            {pill && (
              <span role="status" className="flex items-center gap-1.5 text-footnote text-secondary">
                <LoaderCircle aria-hidden className="size-3.5 motion-turn" />
                {t(`card.pill.${pill}`)}
              </span>
            )}
            {reopen && offered.available && (
              <Button variant="ghost" size="sm" disabled={reopen.disabled || offered.disabled} onClick={onReopen}>
                {t("card.reopen")}
              </Button>
            )}
            {onCancel && pill === "waiting" && (
              <Button variant="ghost" size="sm" onClick={onCancel}>
                {t("common:cancel")}
              </Button>
            )}
            {primary && offered.available && (
              <Button
                variant={single ? "default" : "outline"}
                size="sm"
                disabled={primary.disabled || offered.disabled}
                aria-label={t(`card.actionNamed.${primary.label}`, { service: name })}
                onClick={onPrimary}
              >
                {t(`card.action.${primary.label}`)}
              </Button>
            )}
          </>
        )}
      </div>
    </li>
  );
}

const Ended = ({ children }: { children: ReactNode }) => (
  <span className="flex items-center gap-1.5 text-footnote text-secondary">
    <Check aria-hidden className="size-3.5 text-done" />
    {children}
  </span>
);
