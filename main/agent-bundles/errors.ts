import type { BundleError } from "#shared/agent-bundles.ts";

/** What can go wrong with a bundle, in words that a page can tell apart. */
export class ExportCliError extends Error {
  readonly kind: BundleError["kind"];
  constructor(kind: BundleError["kind"], message: string) {
    super(message);
    this.kind = kind;
  }
}

export const toIpcError = (error: unknown): BundleError => ({
  kind: error instanceof ExportCliError ? error.kind : "upload_failed",
  message: (error instanceof Error ? error.message : String(error)).slice(0, 2000),
});
