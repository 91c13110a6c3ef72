import type { ConnectorFreshnessIdentity } from "#src/services/connectors/freshness/keys.ts";
import { fitting, MAX_RESULT_BYTES } from "#src/services/connectors/freshness/limits.ts";
import { ConnectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import { readProviders } from "#src/services/connectors/records.ts";
import { type Row, timeOf } from "../row.ts";

const service = (at: number, words: string) => ({
  id: `service-${at}`,
  name: `Service ${at}`,
  description: words,
  category: "knowledge",
  auth_type: "oauth",
  auth_flow: "oauth_redirect",
  capabilities: Array.from({ length: 40 }, (_, tool) => `service_${at}_tool_number_${tool}`),
  status: "active",
  sort_order: at,
  connections: [
    {
      id: `account-${at}`,
      provider_id: `service-${at}`,
      account_alias: `somebody-${at}@example.com`,
      account_external_id: `${at}`,
      status: "active",
      scopes: ["read", "write"],
      credential_generation: 1,
    },
  ],
});
const providers = Array.from({ length: 128 }, (_, at) => service(at, "What it is good for. ".repeat(14)));
const text = JSON.stringify({ providers });

const identity: ConnectorFreshnessIdentity = {
  principalId: "a",
  accountId: "a",
  region: "Global",
  endpoint: "https://cloud.example",
  clientType: "desktop",
  capabilityFingerprint: "",
};

export default {
  name: `Taking in a catalogue of ${Math.round((100 * text.length) / MAX_RESULT_BYTES)} % of the most that may be kept`,
  unit: "ms",
  reference: "JSON.parse",
  goal: { ratio: 5 },
  rounds: 30,
  prepare() {
    const store = new ConnectorFreshnessStore();
    const takeIn = () => {
      const read = fitting(readProviders(JSON.parse(text))?.providers ?? []);
      if (!store.resolveSuccess(store.begin(identity, { kind: "catalog" }), read)) throw new Error("it wasn't taken");
      if (read.length !== 128) throw new Error(`only ${read.length} were taken`);
      store.clear();
    };
    return { ours: () => timeOf(takeIn), reference: () => timeOf(() => JSON.parse(text)) };
  },
} satisfies Row;
