import { ChevronDown } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { deriveConnectorProviderAccountState, type ConnectorProvider } from "#src/services/connectors/index.ts";
import { canConnect } from "#src/services/connectors/recommended.ts";
import { connectAccount, useConnecting } from "#src/stores/connectors/connecting.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { accountLabel } from "./account-state-line.tsx";
import { ConnectingAction, ConnectingStatus } from "./connecting-status.tsx";
import { categoryFor, serviceUse } from "./kinds.ts";
import { ServiceRow, SHOWN_WHEN_WANTED } from "./service-row.tsx";
import type { useServicePages } from "./use-service-pages.ts";

type Props = {
  pages: ReturnType<typeof useServicePages>;
  /** Those with accounts, as the catalogue has them now, if it is known. They stand above, but for a search. */
  withAccounts: readonly ConnectorProvider[] | undefined;
  /** It is on its way: nothing stands here yet that would go up then. */
  isWaiting: boolean;
  isSearch: boolean;
  onOpen: (provider: ConnectorProvider) => void;
};

const FILTERS = ["all", "growth", "knowledge", "collaboration", "other"] as const;
const filterOf = (provider: ConnectorProvider) => {
  const category = categoryFor(provider);
  return category === "hardware" ? "other" : category;
};

/** Every service that can be connected, a page at a time. */
export function MoreServices({ pages, withAccounts, isWaiting, isSearch, onOpen }: Props) {
  const { t } = useTranslation("connections");
  const [category, setCategory] = useState<(typeof FILTERS)[number]>("all");
  const connected = new Map(withAccounts?.map((provider) => [provider.id, provider]));
  // A page may have been read before an account went.
  const asItIsNow = (provider: ConnectorProvider) =>
    connected.get(provider.id) ?? (withAccounts ? { ...provider, connections: [] } : provider);
  const services = isWaiting && !isSearch ? undefined : pages.services;
  const shown = services
    ?.filter(({ id }) => isSearch || !connected.has(id))
    .filter((provider) => category === "all" || filterOf(provider) === category)
    .map(asItIsNow);
  return (
    <section className="not-first:mt-7">
      <div className="flex items-center justify-between">
        <h3 className="text-footnote font-medium text-tertiary">{t(isSearch ? "services.found" : "services.more")}</h3>
        <Dropdown
          placement="bottomRight"
          items={FILTERS.map((key) => ({ key, label: t(`kinds.${key}`), selected: key === category }))}
          onSelect={(key) => setCategory(key as typeof category)}
        >
          <Button variant="ghost" size="sm" className="-mr-2.5 text-secondary">
            {t(`kinds.${category}`)}
            <ChevronDown aria-hidden className="size-3.5 text-rest" />
          </Button>
        </Dropdown>
      </div>
      {shown && (
        <ul className="grid grid-cols-2 gap-x-8 max-md:grid-cols-1">
          {shown.map((provider) => (
            <li key={provider.id} className="border-b border-line">
              <Service provider={provider} onOpen={() => onOpen(provider)} />
            </li>
          ))}
        </ul>
      )}
      {pages.hasFailed ? (
        <DataUnavailableState availability="error" onAction={pages.retry} />
      ) : !shown ? (
        <Bones count={8} />
      ) : pages.hasMore ? (
        <NextPage key={pages.services?.length} onNear={pages.loadMore} />
      ) : (
        !shown.length && <p className="py-6 text-small text-secondary">{t("services.none")}</p>
      )}
    </section>
  );
}

function Service({ provider, onOpen }: { provider: ConnectorProvider; onOpen: () => void }) {
  const { t } = useTranslation("connections");
  const connecting = useConnecting((state) => state.services[provider.id]);
  const use = serviceUse(provider);
  const accounts = provider.connections.map(accountLabel).join(" · ");
  const intent =
    canConnect(provider) && !accounts ? deriveConnectorProviderAccountState(provider).primaryAuthorization : undefined;
  return (
    <ServiceRow
      provider={provider}
      name={provider.id}
      onOpen={onOpen}
      control={
        connecting ? (
          <ConnectingAction provider={provider} connecting={connecting} />
        ) : (
          intent && (
            <Button
              variant="outline"
              size="sm"
              aria-label={t("connectNamed", { service: provider.name })}
              className={SHOWN_WHEN_WANTED}
              onClick={() => connectAccount(provider, intent)}
            >
              {t("connect")}
            </Button>
          )
        )
      }
    >
      {connecting ? (
        <ConnectingStatus provider={provider} connecting={connecting} />
      ) : accounts ? (
        accounts
      ) : use ? (
        t(`uses.${use}`)
      ) : (
        redactConnectorSecretText(provider.description ?? provider.capabilities.slice(0, 3).join(" · "))
      )}
    </ServiceRow>
  );
}

const Bones = ({ count }: { count: number }) => (
  <div className="grid grid-cols-2 gap-x-8 max-md:grid-cols-1">
    {Array.from({ length: count }, (_, at) => (
      <div key={at} className="flex min-h-16 items-center gap-3.5">
        <Skeleton className="size-10 rounded-control" />
        <Skeleton className="h-3.5 w-2/5" />
      </div>
    ))}
  </div>
);

/** Asks for the next page when its place comes near. */
export function NextPage({ onNear }: { onNear: () => void }) {
  const place = useRef<HTMLDivElement>(null);
  const near = useEffectEvent(onNear);
  useEffect(() => {
    if (!place.current || typeof IntersectionObserver === "undefined") return near();
    const observer = new IntersectionObserver((seen) => seen.some(({ isIntersecting }) => isIntersecting) && near(), {
      rootMargin: "300px",
    });
    observer.observe(place.current);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={place}>
      <Bones count={2} />
    </div>
  );
}
