import { ExternalLink, Maximize2 } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { QrCode } from "#src/components/ui/qr-code.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { openHostedAuthorization } from "#src/services/im-channel/open-authorization.ts";
import type { ScanAttempt, ScanTarget, ScanView } from "#src/stores/im-channel/scan/attempt.ts";
import { scanAttemptFor } from "#src/stores/im-channel/scan/shared.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { platformDisplayName } from "#src/utils/im-channel/presentation.ts";
import { runClock } from "#src/utils/clock.ts";
import { AppKey } from "../keys/app-key.tsx";
import { PlatformIcon } from "../platform-icon.tsx";
import { SuccessMark } from "./success-mark.tsx";

type ScanFirstWizardProps = {
  target: ScanTarget;
  agentName: string;
  /** The way for who has a bot already, or no phone at hand. Hears what a scan has made in vain. */
  onType?: ((made: IMChannel | undefined) => void) | undefined;
  onClose: () => void;
};

/** Connects a messenger with one scan. */
export function ScanFirstWizard(props: ScanFirstWizardProps) {
  const [attempt] = useState(() => scanAttemptFor(props.target));
  const close = useEffectEvent(props.onClose);
  useEffect(() => {
    const off = attempt.view.subscribe(({ state }) => state === "closed" && close());
    const leave = attempt.enter();
    return () => {
      off();
      leave();
    };
  }, [attempt]);
  return <Shown {...props} attempt={attempt} />;
}

function Shown({
  target: { service, channel: renewed },
  agentName: agent,
  attempt,
  onType,
  onClose,
}: ScanFirstWizardProps & { attempt: ScanAttempt }) {
  const { t } = useTranslation("imChannel");
  const view = useStore(attempt.view);
  const platform = platformDisplayName(getPlatformConfigOrUnknown(service));
  const title = renewed ? t("wizard.reconfigure", { platform }) : t("scan.title", { agent, platform });
  const [isLarge, setLarge] = useState(false);
  const isDense = (view.code?.length ?? 0) > LONG_CODE;
  return (
    <Modal open onClose={onClose} width="max-w-100" ariaLabel={title}>
      <div className="flex flex-col items-center text-center">
        <PlatformIcon kind={service} size={28} className="text-secondary" />
        <h2 className="mt-2.5 text-title font-semibold wrap-anywhere text-primary">{title}</h2>
        <div className="mt-5 grid min-h-76 w-full place-items-center">
          <Middle view={view} agent={agent} platform={platform} service={service} />
        </div>
        {view.state === "scan" && (
          <>
            <p className="mt-3 font-medium text-primary">{t("scan.how", { platform })}</p>
            <TimeLeft endsAt={view.endsAt} />
            {service === "wecom" && <p className="mt-1 text-footnote text-warning">{t("scan.admin")}</p>}
            <div className="mt-4 flex flex-wrap justify-center gap-2">
              {isDense && (
                <Button variant="ghost" size="sm" onClick={() => setLarge(true)}>
                  <Maximize2 aria-hidden />
                  {t("scan.enlarge")}
                </Button>
              )}
              {view.webAddress && <BrowserButton address={view.webAddress} />}
              <Button variant="ghost" size="sm" onClick={() => void attempt.renew()}>
                {t("scan.newCode")}
              </Button>
            </div>
          </>
        )}
        {view.state === "actionable-error" && !view.isImpossible && (
          <Button className="mt-4 w-full" onClick={() => void attempt.renew()}>
            {t("scan.newCode")}
          </Button>
        )}
        {onType && (view.state === "scan" || view.state === "actionable-error") && (
          <Button variant="link" size="auto" className="mt-3 text-footnote" onClick={() => onType(attempt.broken)}>
            {t("scan.typeKeys")}
          </Button>
        )}
        {view.state === "success" && (
          <Button className="mt-4 w-full" onClick={onClose}>
            {t("scan.done")}
          </Button>
        )}
      </div>
      {isLarge && view.code && (
        <Modal open onClose={() => setLarge(false)} width="max-w-160" title={t("scan.how", { platform })}>
          <div className="mt-3 grid place-items-center rounded-card bg-white">
            <QrCode text={view.code} size={560} label={t("scan.codeLabel", { platform })} />
          </div>
        </Modal>
      )}
    </Modal>
  );
}

/** From so many letters on a code has too many squares for some cameras. */
const LONG_CODE = 200;

type MiddleProps = { view: ScanView; agent: string; platform: string; service: ScanTarget["service"] };

function Middle({ view, agent, platform, service }: MiddleProps): ReactNode {
  const { t } = useTranslation("imChannel");
  const { state, code, channel, failure } = view;
  if (state === "scan" && code) {
    const size = code.length > LONG_CODE ? 352 : 290;
    return <QrCode text={code} size={size} label={t("scan.codeLabel", { platform })} className="max-w-full" />;
  }
  if (state === "success") {
    return (
      <div role="status" className="flex flex-col items-center gap-4">
        <SuccessMark />
        <p className="max-w-76 text-primary">{t(`scan.success.${service}`, { agent, bot: channel?.name || agent })}</p>
        <AppKey channel={channel} />
      </div>
    );
  }
  if (state === "actionable-error") {
    return (
      <p role="alert" className="max-w-76 text-primary">
        {failure}
      </p>
    );
  }
  return (
    <div role="status" className="flex flex-col items-center gap-4">
      <Mark state="working" size={45} />
      <p className="text-primary">{t(state === "finishing" ? "scan.finishing" : "scan.starting", { agent })}</p>
      {state === "finishing" && <p className="max-w-76 text-footnote">{t("scan.finishingText")}</p>}
    </div>
  );
}

function TimeLeft({ endsAt }: { endsAt: number | undefined }) {
  const { t } = useTranslation("imChannel");
  const [count, setCount] = useState(0);
  useEffect(() => {
    if (endsAt === undefined) return undefined;
    return runClock(1000, () => setCount(Math.ceil((endsAt - performance.now()) / 60_000)));
  }, [endsAt]);
  return <p className="mt-0.5 min-h-5 text-footnote">{count > 0 && t("scan.minutes", { count })}</p>;
}

function BrowserButton({ address }: { address: string }) {
  const { t } = useTranslation("imChannel");
  const [told, setTold] = useState<"opened" | "notOpened">();
  const open = async () => setTold((await openHostedAuthorization(address)) ? "opened" : "notOpened");
  return (
    <>
      <Button variant="ghost" size="sm" onClick={() => void open()}>
        <ExternalLink aria-hidden />
        {t("scan.openBrowser")}
      </Button>
      {told && (
        <p role="status" className="order-last w-full text-footnote">
          {t(`scan.${told}`)}
        </p>
      )}
    </>
  );
}
