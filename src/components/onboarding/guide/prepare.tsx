import { useNavigate, useSearch } from "@tanstack/react-router";
import { Check } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { accountLabel } from "#src/components/profile/connectors/account-state-line.tsx";
import { ConnectingAction, ConnectingStatus } from "#src/components/profile/connectors/connecting-status.tsx";
import { serviceUse } from "#src/components/profile/connectors/kinds.ts";
import { ServiceRow } from "#src/components/profile/connectors/service-row.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { usePageWishes } from "#src/components/workspace/layout/handoffs/use-page-wishes.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/onboarding.ts";
import { type ConnectorProvider, deriveConnectorProviderAccountState } from "#src/services/connectors/index.ts";
import { isConnectedService, selectOnboardingConnectors } from "#src/services/connectors/recommended.ts";
import { useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { connectAccount, useConnecting } from "#src/stores/connectors/connecting.ts";
import { markGuideEntryIntent } from "#src/stores/guide/entry.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { DesktopOnboardingFrame } from "../desktop-onboarding-frame.tsx";
import { useDeviceLeft } from "./use-device-left.ts";

/** A cloud that doesn't say what it offers keeps nobody from the talk. */
const PATIENCE_MS = 4000;

/** Offers the usual services before the first talk, so that it can speak of them. */
export function PrepareRoute() {
  const { t } = useTranslation(["connections", "onboarding", "common"]);
  const { sn = "" } = useSearch({ from: "/onboarding/prepare" });
  const navigate = useNavigate();
  useDeviceLeft(sn, () => void navigate({ to: "/workspace/chat", replace: true }));
  usePageWishes();
  const catalogue = useConnectorCatalogue();
  const services = catalogue?.data && selectOnboardingConnectors(catalogue.data, getRegion());
  const hasConnected = services?.some(isConnectedService) ?? false;
  // Whoever has connected the last one here still sees that.
  const [isOffered, setOffered] = useState(false);
  if (!isOffered && services?.some((one) => !isConnectedService(one))) setOffered(true);

  const goOn = () => {
    markGuideEntryIntent(sn);
    void navigate({ to: "/onboarding/conversation", search: { sn }, replace: true });
  };
  const isInVain = !isOffered && (services !== undefined || catalogue?.error !== undefined);
  const giveUp = useEffectEvent(goOn);
  useEffect(() => {
    if (isOffered) return undefined;
    const timer = setTimeout(giveUp, isInVain ? 0 : PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isOffered, isInVain]);

  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    if (isOffered && document.activeElement === document.body) heading.current?.focus();
  }, [isOffered]);

  return (
    <DesktopOnboardingFrame preserveWorkspace>
      <div className="m-auto w-full max-w-130 px-6 pb-14">
        {isOffered ? (
          <>
            <h1
              ref={heading}
              tabIndex={-1}
              className="outline-none text-display font-semibold tracking-(--tracking-display) text-balance"
            >
              {t("onboarding:prepare.title")}
            </h1>
            <p className="mt-3 text-body text-secondary">{t("onboarding:prepare.text")}</p>
            <ul className="mt-6 border-t border-line">
              {services?.map((provider) => (
                <li key={provider.id} className="border-b border-line">
                  <OfferedService provider={provider} />
                </li>
              ))}
            </ul>
            <Button variant={hasConnected ? "default" : "outline"} className="mt-7" onClick={goOn}>
              {t(hasConnected ? "onboarding:prepare.goOn" : "onboarding:prepare.later")}
            </Button>
          </>
        ) : (
          <p role="status" className="motion-wait text-small text-secondary">
            {t("common:loading")}
          </p>
        )}
      </div>
    </DesktopOnboardingFrame>
  );
}

function OfferedService({ provider }: { provider: ConnectorProvider }) {
  const { t } = useTranslation("connections");
  const connecting = useConnecting((state) => state.services[provider.id]);
  const { activeRows, connected, primaryAuthorization } = deriveConnectorProviderAccountState(provider);
  const use = serviceUse(provider);
  const action = connected ? (
    <Check aria-hidden className="size-4.5 text-success" />
  ) : (
    primaryAuthorization && (
      <Button
        variant="outline"
        size="sm"
        aria-label={t("connectNamed", { service: provider.name })}
        onClick={() => connectAccount(provider, primaryAuthorization)}
      >
        {t("connect")}
      </Button>
    )
  );
  return (
    <ServiceRow
      provider={provider}
      control={connecting ? <ConnectingAction provider={provider} connecting={connecting} /> : action}
    >
      {connecting ? (
        <ConnectingStatus provider={provider} connecting={connecting} />
      ) : connected ? (
        activeRows.map(({ connection }) => accountLabel(connection)).join(" · ")
      ) : (
        use && t(`uses.${use}`)
      )}
    </ServiceRow>
  );
}
