import { optional, plainRecord, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok } from "../replies.ts";

type Logs = {
  /** The log of each client, as it was brought last. */
  clients: Map<string, Record<string, unknown>>;
  upload: { status: string; bundle_bytes: number; storage_full: boolean; bundle_id?: string };
  /** What went to support together with the device's own log. */
  sent: unknown[];
};
export const logsOf = keptFor((): Logs => ({
  clients: new Map(),
  upload: { status: "idle", bundle_bytes: 0, storage_full: false },
  sent: [],
}));

const PACKS_MS = 1200;
const SENDS_MS = 2400;

export const diagnosticsEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/diagnostics/client-logs/capabilities", noBody, () =>
    ok({ schema_version: 1, max_entries: 200, max_snapshot_bytes: 131_072, retention_seconds: 259_200 }),
  ),
  endpoint("PUT", "/api/v1/diagnostics/client-logs", plainRecord, ({ body }, device) => {
    logsOf(device).clients.set(String(body["client_id"]), body);
    return ok();
  }),
  endpoint("GET", "/api/v1/diagnostics/log-upload", noBody, (_, device) => ok(logsOf(device).upload)),
  endpoint(
    "POST",
    "/api/v1/diagnostics/log-upload",
    record({ client_log: optional(plainRecord) }),
    ({ body }, device) => {
      const logs = logsOf(device);
      const { world, scope } = device;
      const bundle_id = `bundle-${logs.sent.length + 1}`;
      logs.sent.push(body.client_log);
      logs.upload = { status: "packing", bundle_bytes: 0, storage_full: false, bundle_id };
      const become = (status: string, after: number, bundle_bytes = 0) =>
        scope.add(world.at(world.now() + after, () => Object.assign(logs.upload, { status, bundle_bytes })));
      become("uploading", PACKS_MS);
      become("done", SENDS_MS, 2_400_000 + JSON.stringify(body.client_log ?? null).length);
      return ok(logs.upload);
    },
  ),
];
