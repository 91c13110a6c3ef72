import { useEffect, useEffectEvent, useRef, useState } from "react";
import { accountLabel } from "#src/components/profile/connectors/account-state-line.tsx";
import { ConnectingAction, ConnectingStatus } from "#src/components/profile/connectors/connecting-status.tsx";
import { AllowButton, useWordsInTheWay } from "#src/components/profile/connectors/in-the-way.tsx";
import { placeOf } from "#src/components/profile/connectors/own/place.ts";
import { serviceUse } from "#src/components/profile/connectors/kinds.ts";
import { NextPage } from "#src/components/profile/connectors/more-services.tsx";
import { ServiceRow } from "#src/components/profile/connectors/service-row.tsx";
import { useServicePages } from "#src/components/profile/connectors/use-service-pages.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  type ConnectorAuthorizationIntent,
  type ConnectorProvider,
  deriveConnectorProviderAccountState,
} from "#src/services/connectors/index.ts";
import type { ChatConnectorAccountRow } from "#src/services/connectors/policies/chat-rows.ts";
import { canConnect } from "#src/services/connectors/recommended.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { chatActivationOf, startChatProviderAuthorization } from "#src/stores/chat/connectors/activation.ts";
import { forgetConnectorsFocus, useConnectorsRequest } from "#src/stores/chat/connectors/drawer.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useConnecting } from "#src/stores/connectors/connecting.ts";
import { isSameService } from "#src/utils/connectors/known-services.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { ThingsInChat } from "./things-in-chat.tsx";
import { type ChatConnectors, useChatConnectors } from "./use-chat-connectors.ts";

type Chat = { agentId: string; conversationId: string | null };

/** Everything that a chat could use of the user's accounts elsewhere: what is on, and what each of the others lacks. */
export function ConnectorsSheet({ agentId, conversationId }: Chat) {
  const { t } = useTranslation("connections");
  const connectors = useChatConnectors(agentId, conversationId);
  const focusProviderId = useConnectorsRequest((request) => request.focusProviderId);
  const takesFocus = useConnectorsRequest((request) => request.takesFocus);
  const search = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!takesFocus || focusProviderId) return undefined;
    // The menu that led here first gives the focus back to where it was.
    const later = requestAnimationFrame(() => {
      forgetConnectorsFocus();
      search.current?.querySelector("input")?.focus();
    });
    return () => cancelAnimationFrame(later);
  }, [takesFocus, focusProviderId]);
  const [query, setQuery] = useState("");
  const pages = useServicePages(query);
  const { rows, hasData, hasFailed, retry } = connectors;
  const fits = searchFor(query);
  const hasAccount = ({ targetKind, provider }: ChatConnectorAccountRow) =>
    targetKind !== "app" || provider.connections.some(({ status }) => status !== "revoked");
  const own = rows.filter((row) => hasAccount(row) && fits(row.name, row.provider.category));
  const listed = new Set(own.map(({ id }) => id));
  const others = pages.services?.filter(({ id }) => !listed.has(id));
  const list = useRef<HTMLDivElement>(null);
  const isThere = others !== undefined && hasData;
  const showService = useEffectEvent((service: string) => {
    forgetConnectorsFocus();
    const all = list.current?.querySelectorAll<HTMLElement>("[data-service]") ?? [];
    const found = [...all].find((row) => isSameService(row.dataset["service"] ?? "", service));
    // One that is further down is searched for.
    if (found) found.focus();
    else setQuery(service.replaceAll(/[_-]+/g, " "));
  });
  useEffect(() => {
    if (focusProviderId && isThere) showService(focusProviderId);
  }, [focusProviderId, isThere]);

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div ref={search} className="px-4 pt-4 pb-2">
        <SearchField
          value={query}
          placeholder={t("services.search")}
          ariaLabel={t("services.search")}
          onValueChange={setQuery}
        />
      </div>
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto px-4 pb-6">
        {hasFailed && (
          <p role="status" className="flex items-baseline gap-3 py-2 text-footnote text-secondary">
            {t("sheet.incomplete")}
            <Button variant="link" size="auto" className="text-footnote" onClick={retry}>
              {t("sheet.retry")}
            </Button>
          </p>
        )}
        {!hasData && !hasFailed && <SkeletonText className="pt-3" />}
        {own.length > 0 && (
          <section aria-label={t("sheet.inThisChat")}>
            <h3 className="pt-3 pb-1 text-footnote font-medium text-tertiary">{t("sheet.inThisChat")}</h3>
            {own.map((row) => (
              <OwnRow
                key={row.id}
                row={row}
                connectors={connectors}
                agentId={agentId}
                conversationId={conversationId}
              />
            ))}
          </section>
        )}
        {conversationId !== null && <ThingsInChat agentId={agentId} conversationId={conversationId} query={query} />}
        <section aria-label={t("services.more")}>
          <h3 className="pt-5 pb-1 text-footnote font-medium text-tertiary">{t("services.more")}</h3>
          {others?.map((provider) => (
            <OtherRow key={provider.id} provider={provider} agentId={agentId} conversationId={conversationId} />
          ))}
          {pages.hasFailed ? (
            <DataUnavailableState availability="error" onAction={pages.retry} />
          ) : pages.hasMore ? (
            <NextPage key={pages.services?.length} onNear={pages.loadMore} />
          ) : (
            others?.length === 0 && <p className="py-4 text-small text-secondary">{t("services.none")}</p>
          )}
        </section>
      </div>
    </div>
  );
}

function OwnRow({
  row,
  connectors,
  agentId,
  conversationId,
}: Chat & { row: ChatConnectorAccountRow; connectors: ChatConnectors }) {
  const { t } = useTranslation("connections");
  const { openSettings } = useSettingsNav();
  const { isOn, isCertain, toggle } = connectors;
  const connecting = useConnecting(({ services }) => services[row.providerId]);
  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const [isChanging, setChanging] = useState(false);
  const { provider, name, customConnection } = row;
  const inTheWay = connectors.inTheWay.get(row.id);
  const words = useWordsInTheWay();
  const lack = inTheWay && words(inTheWay, row);
  const open = () => openSettings("connectors", { connectorSource: "chat", connectorProvider: row.providerId });
  const change = async (enabled: boolean) => {
    setChanging(true);
    await toggle(row, enabled).catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("sheet.notChanged")), { id: "chat-connectors", cause }),
    );
    setChanging(false);
  };
  const given = connectors.given.get(row.id);
  const accounts = (given ? [given] : row.enabled ? row.activeConnections : provider.connections)
    .map(accountLabel)
    .join(" · ");
  const { rows, primaryAuthorization } = deriveConnectorProviderAccountState(provider);
  const expired = rows.find(({ effectiveState }) => effectiveState === "expired" || effectiveState === "error");
  const authorization = canConnect(provider) ? (expired?.authorization ?? primaryAuthorization) : undefined;
  return (
    <ServiceRow
      provider={provider}
      name={row.providerId}
      className="border-b border-line last:border-b-0"
      onOpen={open}
      control={
        connecting ? (
          <ConnectingAction provider={provider} connecting={connecting} />
        ) : !inTheWay || inTheWay.at === "chat" ? (
          <Switch
            ariaLabel={t("sheet.switch", { service: name })}
            checked={isOn(row)}
            loading={isChanging}
            disabled={!isCertain(row)}
            onCheckedChange={(enabled) => void change(enabled)}
          />
        ) : inTheWay.at !== "signIn" ? (
          <AllowButton agentId={agentId} row={row} inTheWay={inTheWay} />
        ) : (
          authorization && (
            <ConnectButton
              provider={provider}
              authorization={authorization}
              label={t("account.signInAgain")}
              agentId={agentId}
              conversationId={conversationId}
            />
          )
        )
      }
    >
      {connecting ? (
        <ConnectingStatus provider={provider} connecting={connecting} />
      ) : customConnection && inTheWay?.at === "notReady" ? (
        t(customConnection.kind === "custom_mcp" ? "own.row.notOnDevice" : "own.row.broken", { device })
      ) : (
        (lack ?? accounts) ||
        redactConnectorSecretText(customConnection ? placeOf(customConnection, device) : row.description)
      )}
    </ServiceRow>
  );
}

function OtherRow({ provider, ...chat }: Chat & { provider: ConnectorProvider }) {
  const { t } = useTranslation("connections");
  const { openSettings } = useSettingsNav();
  const connecting = useConnecting(({ services }) => services[provider.id]);
  const authorization = canConnect(provider) && deriveConnectorProviderAccountState(provider).primaryAuthorization;
  const use = serviceUse(provider);
  return (
    <ServiceRow
      provider={provider}
      name={provider.id}
      className="border-b border-line last:border-b-0"
      onOpen={() => openSettings("connectors", { connectorSource: "chat", connectorProvider: provider.id })}
      control={
        connecting ? (
          <ConnectingAction provider={provider} connecting={connecting} />
        ) : (
          authorization && (
            <ConnectButton provider={provider} authorization={authorization} label={t("connect")} {...chat} />
          )
        )
      }
    >
      {connecting ? (
        <ConnectingStatus provider={provider} connecting={connecting} />
      ) : use ? (
        t(`uses.${use}`)
      ) : (
        redactConnectorSecretText(provider.description)
      )}
    </ServiceRow>
  );
}

type ConnectButtonProps = Chat & {
  provider: ConnectorProvider;
  authorization: ConnectorAuthorizationIntent;
  label: string;
};

/** What is connected from here is on in this chat. */
const ConnectButton = ({ provider, authorization, label, agentId, conversationId }: ConnectButtonProps) => {
  const { t } = useTranslation("connections");
  return (
    <Button
      variant="outline"
      size="sm"
      aria-label={t("connectNamed", { service: provider.name })}
      onClick={() =>
        startChatProviderAuthorization(provider, authorization, {
          activation: chatActivationOf(agentId, conversationId),
        })
      }
    >
      {label}
    </Button>
  );
};
