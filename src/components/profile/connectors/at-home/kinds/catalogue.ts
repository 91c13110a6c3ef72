import { listHardwareConnectorCatalog, visibleHardwareConnectorDefinitions } from "#src/services/hardware/catalogue.ts";
import { protocolAdaptersOf } from "#src/services/hardware/protocol.ts";
import { isMissingListError, type LocalServerClient } from "#src/services/local-server/index.ts";

/** What the device can be given. */
export const catalogue = {
  name: "catalogue",
  load: async (client: LocalServerClient) => {
    const all = await listHardwareConnectorCatalog(client).catch((error: unknown) => {
      // A device without a catalogue offers nothing that could be added.
      if (isMissingListError(error)) return undefined;
      throw error;
    });
    if (!all) return { entries: [], adapters: [] };
    return { entries: visibleHardwareConnectorDefinitions(all), adapters: protocolAdaptersOf(all) };
  },
};
