import { finite, list, nullable, openRecord, optional, or, text, type ReadBy, type Reader } from "#shared/readers.ts";
import { SMALL_ANSWER } from "../answer-limits.ts";
import type { LocalServerCore } from "../core.ts";
import { call, domain, path } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { recordOrEmpty } from "./readers.ts";
import { keyed } from "./keyed.ts";

const words = or(list(text(128), 64), []);
const capabilitiesFields = openRecord({ protocol_version: or(finite, -1), sources: words, transports: words });
const capabilities: Reader<ReadBy<typeof capabilitiesFields>> = (value) => capabilitiesFields(recordOrEmpty(value));

const open = openRecord({});
const job = openRecord({ import_id: optional(text(512)) });

const COMPLETION_MS = 120_000;
const JOBS = "/api/v1/agent-import/jobs";
const UPLOADS = "/api/v1/agent-import/uploads";

const calls = domain({
  getAgentImportCapabilities: () =>
    call("GET", "/api/v1/agent-import/capabilities", { maxBytes: SMALL_ANSWER, reads: capabilities }),
  getAgentImportRecipientKey: () => call("GET", "/api/v1/agent-import/recipient-key", { reads: open }),
  getAgentImportTransferFlow: (transferId: string) =>
    call("GET", path`/api/v1/agent-import/transfers?transfer_id=${transferId}`, {
      // Devices leave out what is nothing.
      reads: (flow) => nullable(open)(flow ?? null),
    }),
  getAgentImportJob: (importId: string) => call("GET", JOBS + path`/${importId}`, { reads: job }),
  beginAgentImportUpload: (request: Record<string, unknown>) => call("POST", UPLOADS, { body: request, reads: open }),
  completeAgentImportUpload: (uploadId: string) =>
    call("POST", UPLOADS + path`/${uploadId}/complete`, {
      acceptedHttpStatuses: [202],
      timeoutMs: COMPLETION_MS,
      reads: job,
    }),
  discardAgentImportUpload: (uploadId: string) => call("DELETE", UPLOADS + path`/${uploadId}`),
  decideAgentImport: (importId: string, request: Record<string, unknown>, idempotencyKey: string) =>
    call("POST", JOBS + path`/${importId}/decisions`, { ...keyed(idempotencyKey), body: request, reads: job }),
  cancelAgentImportJob: (importId: string, idempotencyKey: string) =>
    call("POST", JOBS + path`/${importId}/actions`, {
      ...keyed(idempotencyKey),
      body: { action: "cancel" },
      reads: job,
    }),
});

/** Agents that come from another program, as a bundle that the host sends in pieces. */
export function createAgentImportDomain(core: LocalServerCore) {
  const { getAgentImportTransferFlow, ...others } = calls(core);
  return {
    ...others,
    /** Undefined when the device knows no such transfer. */
    getAgentImportTransferFlow: (transferId: string) =>
      getAgentImportTransferFlow(transferId).then(
        (flow) => flow ?? undefined,
        (error: unknown) => {
          // Without words of its own the device lacks the address, and may know the transfer all the same.
          if (!(error instanceof LocalServerError) || (error.httpStatus !== 404 && error.code !== 404)) throw error;
        },
      ),
  };
}
