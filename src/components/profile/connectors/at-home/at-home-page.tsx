import { House, Plus } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SettingsHeaderActions, useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { TryAgain } from "#src/components/ui/try-again.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/profile.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { selectCurrentAgent, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { normalizePrivateDiscoveryCIDR } from "#src/utils/chat-text/enrollment-intents.ts";
import { searchable } from "#src/utils/search-words.ts";
import { parseHardwareRequestedTypes, parseProtocolRequestedAdapters } from "#src/utils/settings/search.ts";
import { DeviceOfflineHint, useAway } from "../../devices/device-sub-page.tsx";
import { useSettingsNav, useSettingsSearch } from "../../settings/use-settings-nav.ts";
import { CameraNotificationEvidence } from "./camera-events.tsx";
import { KINDS } from "./kinds/all.ts";
import { catalogue } from "./kinds/catalogue.ts";
import type { Home, OfferedThing, Opened } from "./kinds/kind.ts";
import type { HardwareRequest } from "./origin.ts";
import { OfferRow, Row, ThingList } from "./thing-rows.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { useHome } from "./use-home.ts";

type Props = { tabs: ReactNode };

/** What a chat has asked for, as the address says it. */
function useRequest(): HardwareRequest | undefined {
  const search = useSettingsSearch();
  const { connectorSource, hardwareSetupAgentId: agentId, hardwareSetupSessionId: sessionId } = search;
  if (connectorSource !== "hardware_setup") return undefined;
  return {
    origin: agentId && sessionId ? { agentId, sessionId } : undefined,
    types: parseHardwareRequestedTypes(search.hardwareRequestedTypes),
    adapters: parseProtocolRequestedAdapters(search.protocolRequestedAdapters),
    networkCIDR: normalizePrivateDiscoveryCIDR(search.hardwareNetworkCIDR),
  };
}

const firstOf = <Value,>(find: (kind: (typeof KINDS)[number]) => Value | undefined): Value | undefined => {
  for (const kind of KINDS) {
    const found = find(kind);
    if (found !== undefined) return found;
  }
  return undefined;
};

/** What the device can still be given. */
const offersOf = (home: Home): OfferedThing[] => [
  ...(home.of(catalogue)?.entries ?? []).flatMap((entry) => firstOf((kind) => kind.offerFor?.(entry, home)) ?? []),
  ...KINDS.flatMap((kind) => kind.offer?.(home) ?? []),
];

/** Cameras, printers and everything else at home that the device can use for its agents. */
export function AtHomePage({ tabs }: Props) {
  const { t } = useTranslation(["connections", "profile"]);
  const client = useStandingLocalServerClient();
  const agent = useWorkspaceStore(selectCurrentAgent);
  const request = useRequest();
  const isAway = useAway();
  const { cameraId, cameraEventId, cameraDeviceSn } = useSettingsSearch();
  const [query, setQuery] = useState("");
  const things = useHome(client);
  const offers = offersOf(things.home);
  // Another device or another agent begins with nothing of this one, not even an open dialog.
  const place = `${client?.deviceSn} ${agent?.id} ${request?.origin?.sessionId}`;
  const [shown, setShown] = useState<{ place: string; dialog: Opened }>();
  const show = (dialog: Opened | undefined) => setShown(dialog && { place, dialog });
  useSettingsPageHeader(t("profile:nav.connectors"));
  return (
    <SubViewLayout>
      <SettingsHeaderActions>
        <div className="flex items-center gap-2">
          <SearchField
            value={query}
            placeholder={t("atHome.search")}
            ariaLabel={t("atHome.search")}
            className="w-52 max-md:w-24"
            onValueChange={setQuery}
          />
          <Dropdown
            placement="bottomRight"
            items={offers.map(({ key, name, icon: Icon }) => ({ key, label: name, icon: <Icon aria-hidden /> }))}
            onSelect={(chosen) => show(offers.find(({ key }) => key === chosen)?.opens)}
          >
            <Button variant="outline" size="sm" disabled={!offers.length}>
              <Plus aria-hidden className="size-3.5" />
              <span className="max-md:sr-only">{t("own.add")}</span>
            </Button>
          </Dropdown>
        </div>
      </SettingsHeaderActions>
      <div>
        {tabs}
        {cameraId && cameraEventId && cameraDeviceSn && (
          <CameraNotificationEvidence {...{ cameraId, cameraEventId, cameraDeviceSn }} />
        )}
        {(!client || isAway) && <DeviceOfflineHint />}
        {client && (
          <Things
            key={place}
            isAway={isAway}
            client={client}
            agent={agent && { id: agent.id, name: agent.name }}
            request={request}
            query={query}
            things={things}
            offers={offers}
            dialog={shown?.place === place ? shown.dialog : undefined}
            onShow={show}
          />
        )}
      </div>
    </SubViewLayout>
  );
}

type ThingsProps = {
  /** One sentence says so for all. What was begun in a dialog stays until the device is back. */
  isAway: boolean;
  client: LocalServerClient;
  agent: { id: string; name: string } | undefined;
  request: HardwareRequest | undefined;
  query: string;
  things: ReturnType<typeof useHome>;
  offers: readonly OfferedThing[];
  dialog: Opened | undefined;
  onShow: (dialog: Opened | undefined) => void;
};

function Things({ isAway, client, agent, request, query, things, offers, dialog, onShow }: ThingsProps) {
  const { t } = useTranslation("connections");
  const { closeSettings } = useSettingsNav();
  const { home } = things;
  // What a chat has asked for opens by itself, one thing after the other.
  const [answered, setAnswered] = useState(0);
  const asked =
    request && home.of(catalogue) ? KINDS.flatMap((kind) => kind.askedFor?.(request, home) ?? [])[answered] : undefined;
  const open = dialog ?? asked;
  const close = () => {
    if (asked) setAnswered(answered + 1);
    onShow(undefined);
    // What didn't seem to work in the dialog may have been done, with only its answer lost.
    void home.refresh();
  };
  const [toCameras, toPrinters] = [
    useAgentAccess(client, "cameras", agent?.id),
    useAgentAccess(client, "printers", agent?.id),
  ];
  const rights = {
    cameras: toCameras.isKnown ? toCameras.isAllowed : undefined,
    printers: toPrinters.isKnown ? toPrinters.isAllowed : undefined,
  };
  const around = { client, agent, origin: request?.origin, request, home, onShow, onClose: close };

  const word = searchable(query);
  const fits = ({ name, detail }: { name: string; detail: string }) => searchable(`${name}\n${detail}`).includes(word);
  const rows = KINDS.flatMap((kind) => kind.rows?.(home) ?? []).filter(fits);
  const offered = offers.filter(fits);
  const first = word ? undefined : rows.find(({ card }) => card);
  const others = rows.filter((row) => row !== first);
  return (
    <>
      {!isAway && (
        <>
          {request?.origin && (
            <div className="mb-5 flex flex-wrap items-center gap-3 rounded-card bg-fill px-4 py-3 text-small">
              <p className="min-w-48 flex-1">{t("atHome.asked", { agent: agent?.name })}</p>
              <Button variant="outline" size="sm" onClick={closeSettings}>
                {t("atHome.backToChat")}
              </Button>
            </div>
          )}
          {first?.card?.({ ...around, isCovered: open !== undefined })}
          {others.length > 0 && (
            <ThingList title={first && t("atHome.also")}>
              {others.map((row) => (
                <Row key={row.key} row={row} rights={rights} {...around} />
              ))}
            </ThingList>
          )}
          {things.isLoading ? (
            <SkeletonText lines={4} className="not-first:mt-5" />
          ) : things.hasFailed && !rows.length && !word ? (
            <DataUnavailableState availability="error" onAction={things.retry} />
          ) : things.hasFailed ? (
            <TryAgain text={t("atHome.someMissing")} onRetry={things.retry} className="mt-4" />
          ) : (
            !rows.length &&
            !word && <EmptyState icon={House} title={t("atHome.empty.title")} description={t("atHome.empty.text")} />
          )}
          {(word || !rows.length) && offered.length > 0 && (
            <ThingList title={t("atHome.canAdd")}>
              {offered.map((offer) => (
                <OfferRow key={offer.key} offer={offer} onAdd={() => onShow(offer.opens)} />
              ))}
            </ThingList>
          )}
          {word && !rows.length && !offered.length && !things.isLoading && (
            <p className="py-6 text-small text-secondary">{t("atHome.none")}</p>
          )}
        </>
      )}
      {open && <Dialog key={open.key} dialog={open} around={around} />}
    </>
  );
}

const Dialog = ({ dialog, around }: { dialog: Opened; around: Parameters<Opened["draw"]>[0] }) => dialog.draw(around);
