import { useRouter } from "@tanstack/react-router";
import { useEffect, useEffectEvent, useState } from "react";
import { useSettingsSearch } from "#src/components/profile/settings/use-settings-nav.ts";
import { getCustomConnection } from "#src/services/connectors/custom/cloud.ts";
import { listConnectorsPage, type ConnectorProvider } from "#src/services/connectors/index.ts";
import type { OwnTarget } from "./own/connection-page.tsx";

type Search = Record<string, unknown>;
type Target = { provider?: string | undefined; connection?: string | undefined };

/** The service that the address names. It changes only that part of the address. */
export function useServiceTarget(
  known: readonly ConnectorProvider[] | undefined,
  /** The account that it names is a connection that the user has set up. */
  onOwn: (target: OwnTarget) => void,
) {
  const router = useRouter();
  const { connectorProvider: wanted, connectorConnection: account } = useSettingsSearch();
  const [found, setFound] = useState<ConnectorProvider>();
  const show = ({ provider, connection }: Target) =>
    void router.navigate({
      to: ".",
      replace: true,
      search: ({ connectorProvider: _provider, connectorConnection: _connection, ...kept }: Search): Search => ({
        ...kept,
        ...(provider && { connectorSource: "profile", connectorProvider: provider }),
        ...(connection && { connectorConnection: connection }),
      }),
    });

  const isWanted = ({ id, connections }: ConnectorProvider) =>
    wanted ? id.toLowerCase() === wanted.toLowerCase() : connections.some((one) => one.id === account);
  const fitting = wanted || account ? known?.filter(isWanted) : [];
  const only = fitting?.length === 1 ? fitting[0] : undefined;
  const isMissing = !!known && !!(wanted || account) && !only;
  const whenSearched = useEffectEvent((match: ConnectorProvider | OwnTarget | undefined) => {
    if (match && "connections" in match) return setFound(match);
    if (match) onOwn(match);
    show({});
  });
  useEffect(() => {
    if (!isMissing) return undefined;
    const { signal, abort } = searching();
    const search = wanted ? findService(wanted, signal) : findOwn(account ?? "");
    void search.then((match) => signal.aborted || whenSearched(match));
    return abort;
  }, [isMissing, wanted, account]);

  const late = found && wanted?.toLowerCase() === found.id.toLowerCase() ? found : undefined;
  return { target: only ?? late, account, isNamed: !!(wanted ?? account), show };
}

function searching() {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}

/** It may be one that the catalogue has no room for. What nobody knows goes from the address. */
async function findService(name: string, signal: AbortSignal): Promise<ConnectorProvider | undefined> {
  const page = await listConnectorsPage({ query: name, signal }).catch(() => undefined);
  return page?.providers.find(({ id }) => id.toLowerCase() === name.toLowerCase());
}

const findOwn = (id: string): Promise<OwnTarget | undefined> =>
  getCustomConnection(id).then(
    ({ kind }) => ({ kind, id }),
    () => undefined,
  );
