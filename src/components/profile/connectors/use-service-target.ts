import { useRouter } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { useSettingsSearch } from "#src/components/profile/settings/use-settings-nav.ts";
import { listConnectorsPage, type ConnectorProvider } from "#src/services/connectors/index.ts";

type Search = Record<string, unknown>;
type Target = { provider?: string | undefined; connection?: string | undefined };

/** The service that the address names. It changes only that part of the address. */
export function useServiceTarget(known: readonly ConnectorProvider[] | undefined) {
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
  useEffect(() => {
    if (!isMissing) return undefined;
    let isLate = false;
    const search = async () => {
      const { providers } = wanted ? await listConnectorsPage({ query: wanted }) : { providers: [] };
      if (isLate) return;
      const match = providers.find(({ id }) => id.toLowerCase() === wanted?.toLowerCase());
      if (match) setFound(match);
      else show({});
    };
    search().catch(() => !isLate && show({}));
    return () => void (isLate = true);
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- one search for what the address names
  }, [isMissing, wanted, account]);

  const late = found && wanted?.toLowerCase() === found.id.toLowerCase() ? found : undefined;
  return { target: only ?? late, account, isNamed: !!(wanted ?? account), show };
}
