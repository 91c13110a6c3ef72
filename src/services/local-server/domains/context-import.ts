import { contextImportSource } from "#shared/context-import.ts";
import { list, or, type ReadBy, record, text } from "#shared/readers.ts";
import { call, type CallLimits, domain } from "../device-call.ts";
import { isMissingListError, whenMissing } from "../missing-route.ts";

/** The device doesn't keep sessions of other agents. */
export class ContextImportNotSupportedError extends Error {
  override readonly name = "ContextImportNotSupportedError";
}

/** `root` is the folder of the device below which all sources lie; empty when the device doesn't say. */
const listing = record({ root: or(text(8192), ""), sources: or(list(contextImportSource), []) });
export type ContextImportListing = ReadBy<typeof listing>;

export const createContextImportDomain = domain({
  listContextImportSources: ({ timeoutMs = 8000, signal }: CallLimits = {}) =>
    call("GET", "/api/v1/context-import/sources", {
      timeoutMs,
      signal,
      reads: listing,
      failure: whenMissing(ContextImportNotSupportedError, isMissingListError),
    }),
});
