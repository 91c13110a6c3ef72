import { listHardwareConnectorCatalog, visibleHardwareConnectorDefinitions } from "#src/services/hardware/catalogue.ts";
import { protocolAdaptersOf } from "#src/services/hardware/protocol.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** What the device can be given. */
export const catalogue = {
  name: "catalogue",
  load: async (client: LocalServerClient) => {
    const all = await listHardwareConnectorCatalog(client);
    return { entries: visibleHardwareConnectorDefinitions(all), adapters: protocolAdaptersOf(all) };
  },
};
