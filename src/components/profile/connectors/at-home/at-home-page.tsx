import { useRouter } from "@tanstack/react-router";
import { House, Plus, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SettingsHeaderActions, useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { externalEjectErrorMessage } from "#src/services/device-files/eject-error.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/content.ts";
import "#src/i18n/profile.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { selectCurrentAgent, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { parseHardwareRequestedTypes, parseProtocolRequestedAdapters } from "#src/utils/settings/search.ts";
import { inLibrary } from "#src/utils/device-files/library-address.ts";
import { DeviceOfflineHint, useAway } from "../../devices/device-sub-page.tsx";
import { useSettingsNav, useSettingsSearch } from "../../settings/use-settings-nav.ts";
import { SHOWN_WHEN_WANTED } from "../service-row.tsx";
import { CameraCard } from "./camera-card.tsx";
import { CameraNotificationEvidence } from "./camera-events.tsx";
import type { HardwareRequest } from "./origin.ts";
import { useThisComputer } from "./this-computer-dialog.tsx";
import { type Shown, ThingDialogs } from "./thing-dialogs.tsx";
import { type OfferedThing, offersOf, rowsOf, type ThingRow } from "./thing-rows.ts";
import { type PluggedDisk, type Things, useThings } from "./use-things.ts";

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
    networkCIDR: search.hardwareNetworkCIDR,
  };
}

/** Cameras, printers and everything else at home that the device can use for its agents. */
export function AtHomePage({ tabs }: Props) {
  const { t } = useTranslation(["connections", "profile"]);
  const client = useLocalServerClient();
  const agent = useWorkspaceStore(selectCurrentAgent);
  const request = useRequest();
  const isAway = useAway();
  const { cameraId, cameraEventId, cameraDeviceSn } = useSettingsSearch();
  const [query, setQuery] = useState("");
  const [adding, setAdding] = useState<OfferedThing>();
  const [offers, setOffers] = useState<readonly OfferedThing[]>([]);
  useSettingsPageHeader(t("profile:nav.connectors"));
  return (
    <SubViewLayout>
      <SettingsHeaderActions>
        <div className="flex items-center gap-2 max-[1150px]:mr-4">
          <SearchField
            value={query}
            placeholder={t("atHome.search")}
            ariaLabel={t("atHome.search")}
            className="w-52 max-md:w-32"
            onValueChange={setQuery}
          />
          <Dropdown
            placement="bottomRight"
            items={offers.map(({ key, name }) => ({ key, label: name }))}
            onSelect={(chosen) => setAdding(offers.find(({ key }) => key === chosen))}
          >
            <Button variant="outline" size="sm" disabled={!offers.length}>
              <Plus aria-hidden className="size-3.5" />
              {t("own.add")}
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
          <Home
            // Another device or another agent begins with nothing of this one, not even an open dialog.
            key={`${client.deviceSn} ${agent?.id} ${request?.origin?.sessionId}`}
            isAway={isAway}
            client={client}
            agent={agent && { id: agent.id, name: agent.name }}
            request={request}
            query={query}
            adding={adding}
            onAdded={() => setAdding(undefined)}
            onAdd={setAdding}
            onOffers={setOffers}
          />
        )}
      </div>
    </SubViewLayout>
  );
}

type HomeProps = {
  /** One sentence says so for all. What was begun in a dialog stays until the device is back. */
  isAway: boolean;
  client: LocalServerClient;
  agent: { id: string; name: string } | undefined;
  request: HardwareRequest | undefined;
  query: string;
  adding: OfferedThing | undefined;
  onAdded: () => void;
  onAdd: (offer: OfferedThing) => void;
  onOffers: (offers: readonly OfferedThing[]) => void;
};

function firstShown(request: HardwareRequest | undefined, things: Things): Shown | undefined {
  if (!request) return undefined;
  const { types, adapters } = request;
  const findable = (["camera", "tv"] as const).filter((type) => types.includes(type));
  if (findable.includes("camera")) return { kind: "find", types: findable };
  if (findable.length) return { kind: "screens" };
  if (types.includes("printer3d")) return { kind: "printer" };
  if (types.includes("voice_terminal")) return { kind: "speaker" };
  if (types.includes("pc_node") && desktop()?.pcFileHost) return { kind: "this-computer" };
  const adapter = things.catalogue.value?.adapters.find(({ adapter_id }) => adapters.includes(adapter_id));
  return adapter && { kind: "server", adapter };
}

function Home({ isAway, client, agent, request, query, adding, onAdded, onAdd, onOffers }: HomeProps) {
  const { t } = useTranslation(["connections", "common"]);
  const { closeSettings } = useSettingsNav();
  const things = useThings(client);
  const here = useThisComputer();
  const [shown, setShown] = useState<Shown>();
  const entries = things.catalogue.value?.entries;
  const hasSmartHome = things.smartHome.value?.isOffered ?? false;
  const offers = useMemo(() => offersOf(entries, hasSmartHome), [entries, hasSmartHome]);
  useEffect(() => onOffers(offers), [offers, onOffers]);

  // What a chat has asked for opens by itself, once.
  const [isAnswered, setAnswered] = useState(false);
  const asked = isAnswered || !entries ? undefined : firstShown(request, things);
  const open = shown ?? (adding && dialogOf(adding.setup, things)) ?? asked;
  const close = () => {
    setAnswered(true);
    setShown(undefined);
    onAdded();
  };

  const word = query.trim().toLowerCase();
  const fits = ({ name, detail }: { name: string; detail: string }) =>
    `${name}\n${detail}`.toLowerCase().includes(word);
  const rows = rowsOf(things, here).filter(fits);
  const offered = offers.filter(fits);
  const [first] = word ? [] : (things.cameras.value ?? []).filter(({ enabled }) => enabled);
  const others = rows.filter(({ key }) => key !== `camera ${first?.camera_id}`);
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
          {first && (
            <CameraCard
              client={client}
              camera={first}
              agent={agent}
              isCovered={open !== undefined}
              onOpen={() => setShown({ kind: "camera", camera: first })}
            />
          )}
          {others.length > 0 && (
            <section className="not-first:mt-7">
              {first && <h3 className="mb-2 text-footnote font-medium text-tertiary">{t("atHome.also")}</h3>}
              <ul className="grid grid-cols-2 gap-x-8 max-md:grid-cols-1">
                {others.map((row) => (
                  <li key={row.key} className="border-b border-line">
                    <Row row={row} client={client} things={things} onShow={setShown} />
                  </li>
                ))}
              </ul>
            </section>
          )}
          {things.isLoading ? (
            <SkeletonText lines={4} className="not-first:mt-5" />
          ) : things.hasFailed && !rows.length && !word ? (
            <DataUnavailableState availability="error" onAction={things.retry} />
          ) : things.hasFailed ? (
            <p role="status" className="mt-4 flex items-center gap-3 text-footnote text-secondary">
              {t("atHome.someMissing")}
              <Button variant="outline" size="sm" onClick={things.retry}>
                {t("common:retry")}
              </Button>
            </p>
          ) : (
            !rows.length &&
            !word && <EmptyState icon={House} title={t("atHome.empty.title")} description={t("atHome.empty.text")} />
          )}
          {(word || !rows.length) && offered.length > 0 && (
            <section className="not-first:mt-7">
              <h3 className="mb-2 text-footnote font-medium text-tertiary">{t("atHome.canAdd")}</h3>
              <ul className="grid grid-cols-2 gap-x-8 max-md:grid-cols-1">
                {offered.map((offer) => (
                  <li key={offer.key} className="border-b border-line">
                    <Offer offer={offer} onAdd={() => onAdd(offer)} />
                  </li>
                ))}
              </ul>
            </section>
          )}
          {word && !rows.length && !offered.length && !things.isLoading && (
            <p className="py-6 text-small text-secondary">{t("atHome.none")}</p>
          )}
        </>
      )}
      {open && (
        <ThingDialogs
          key={JSON.stringify(open)}
          shown={open}
          client={client}
          agent={agent}
          request={request}
          things={things}
          onShow={setShown}
          onClose={close}
        />
      )}
    </>
  );
}

function dialogOf({ setup, id }: OfferedThing["setup"], things: Things): Shown | undefined {
  if (setup === "smart_home") return { kind: "smart-home" };
  if (setup === "apple_health") return { kind: "apple-health" };
  if (setup === "camera_settings") return { kind: "find", types: ["camera"] };
  if (setup === "printer3d_settings") return { kind: "printer" };
  if (setup === "voice_terminal_settings") return { kind: "speaker" };
  if (setup === "tv_display_settings") return { kind: "screens" };
  const adapter = things.catalogue.value?.adapters.find(({ adapter_id }) => adapter_id === id);
  return adapter && { kind: "server", adapter };
}

const ROW = "group/service relative flex min-h-16 items-center gap-3.5 py-2";
const TILE = "grid size-10 shrink-0 place-items-center rounded-control bg-fill text-secondary";
const WHOLE =
  "block max-w-full cursor-pointer truncate rounded-sm text-left text-small font-medium after:absolute after:inset-0 after:rounded-control";

function Offer({ offer: { icon: Icon, name, detail }, onAdd }: { offer: OfferedThing; onAdd: () => void }) {
  return (
    <div className={ROW}>
      <span aria-hidden className={TILE}>
        <Icon className="size-4.5" strokeWidth={1.75} />
      </span>
      <div className="min-w-0 flex-1">
        <button type="button" className={WHOLE} onClick={onAdd}>
          {name}
        </button>
        <p className="truncate text-footnote text-tertiary">{detail}</p>
      </div>
      <Plus aria-hidden className="size-4 text-rest" />
    </div>
  );
}

type RowProps = { row: ThingRow; client: LocalServerClient; things: Things; onShow: (shown: Shown) => void };

function Row({ row: { icon: Icon, name, detail, trouble, thing }, client, things, onShow }: RowProps) {
  const { t } = useTranslation("connections");
  const router = useRouter();
  const openDisk = (path: string) => void router.navigate(inLibrary(path));
  const open = () => {
    if (thing.kind === "camera") onShow({ kind: "camera", camera: thing.camera });
    if (thing.kind === "printer") onShow({ kind: "printer", printer: thing.printer });
    if (thing.kind === "speaker") onShow({ kind: "speaker", speaker: thing.speaker });
    if (thing.kind === "smart-home" || thing.kind === "computer" || thing.kind === "this-computer") onShow(thing);
    if (thing.kind === "disk") openDisk(thing.disk.path);
    if (thing.kind !== "server") return;
    const { server } = thing;
    const adapter = things.catalogue.value?.adapters.find(({ adapter_id }) => adapter_id === server.adapter_id);
    if (adapter) onShow({ kind: "server", adapter, server });
  };
  const isPlain = thing.kind === "client" || thing.kind === "screen";
  return (
    <div className={ROW}>
      <span aria-hidden className={TILE}>
        <Icon className="size-4.5" strokeWidth={1.75} />
      </span>
      <div className="min-w-0 flex-1">
        {isPlain ? (
          <p className="truncate text-small font-medium">
            <bdi>{name}</bdi>
          </p>
        ) : (
          <button type="button" className={WHOLE} onClick={open}>
            <bdi>{name}</bdi>
          </button>
        )}
        {trouble ? (
          <p className="flex items-center gap-1.5 text-footnote text-warning">
            <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
            {trouble}
          </p>
        ) : (
          <p className="truncate text-footnote text-tertiary">{detail}</p>
        )}
      </div>
      {thing.kind === "disk" && <Eject disk={thing.disk} client={client} things={things} />}
      {thing.kind === "screen" && <ScreenSwitch screen={thing} name={name} client={client} things={things} />}
      {thing.kind === "camera" && trouble === t("atHome.trouble.silent") && (
        <Button variant="outline" size="sm" className="relative" onClick={open}>
          {t("home.again")}
        </Button>
      )}
    </div>
  );
}

function Eject({ disk, client, things }: { disk: PluggedDisk; client: LocalServerClient; things: Things }) {
  const { t } = useTranslation(["connections", "content"]);
  const confirm = useConfirm();
  const [isBusy, setBusy] = useState(false);
  const { name, path } = disk;
  const eject = async () => {
    const isWanted = await confirm({
      title: t("content:contextLibrary.external.eject.title", { name }),
      description: t("content:contextLibrary.external.eject.description"),
      confirmLabel: t("content:contextLibrary.external.eject.action"),
    });
    if (!isWanted) return;
    setBusy(true);
    try {
      await client.ejectExternalSpace(path);
      notify.success(t("content:contextLibrary.external.eject.success", { name }));
    } catch (cause) {
      notify.error(externalEjectErrorMessage(cause), { cause });
    }
    await things.disks.refresh();
    setBusy(false);
  };
  return (
    <Button
      variant="outline"
      size="sm"
      className={cn("relative", SHOWN_WHEN_WANTED)}
      busy={isBusy}
      onClick={() => void eject()}
    >
      {t("content:contextLibrary.external.eject.action")}
    </Button>
  );
}

type ScreenProps = {
  screen: { id: string; isConnected: boolean };
  name: string;
  client: LocalServerClient;
  things: Things;
};

function ScreenSwitch({ screen: { id, isConnected }, name, client, things }: ScreenProps) {
  const { t } = useTranslation(["connections", "common"]);
  const [isBusy, setBusy] = useState(false);
  const change = async () => {
    setBusy(true);
    try {
      await switchScreen(client, id, !isConnected);
    } catch (cause) {
      notify.error(t("home.notConnected"), { cause });
    }
    await things.screens.refresh();
    setBusy(false);
  };
  const label = t(isConnected ? "atHome.disconnect" : "atHome.connect");
  return (
    <Button
      variant="outline"
      size="sm"
      className={cn(!isConnected && SHOWN_WHEN_WANTED)}
      busy={isBusy}
      aria-label={t("common:actionOn", { action: label, name })}
      onClick={() => void change()}
    >
      {label}
    </Button>
  );
}
