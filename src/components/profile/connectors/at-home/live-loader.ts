import type { Loader, LoaderCallbacks, LoaderConfiguration, LoaderContext, LoaderStats } from "hls.js";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

const LARGEST_PIECE = 10_000_000;

const freshStats = (): LoaderStats => ({
  aborted: false,
  loaded: 0,
  retry: 0,
  total: 0,
  chunkCount: 0,
  bwEstimate: 0,
  loading: { start: 0, first: 0, end: 0 },
  parsing: { start: 0, end: 0 },
  buffering: { start: 0, first: 0, end: 0 },
});

/** Brings each piece of a live picture over whatever way leads to the device, so that no address holds its token. */
export const liveLoaderFor = (client: Pick<LocalServerClient, "request">) =>
  class LiveLoader implements Loader<LoaderContext> {
    context: LoaderContext | null = null;
    stats = freshStats();
    readonly #ends = new AbortController();

    load(context: LoaderContext, config: LoaderConfiguration, callbacks: LoaderCallbacks<LoaderContext>): void {
      this.context = context;
      this.stats.loading.start = performance.now();
      void this.#bring(context, config, callbacks);
    }

    async #bring(context: LoaderContext, config: LoaderConfiguration, callbacks: LoaderCallbacks<LoaderContext>) {
      const { signal } = this.#ends;
      const { stats } = this;
      const { pathname } = new URL(context.url);
      try {
        const timeoutMs = config.loadPolicy.maxLoadTimeMs;
        const response = await client.request(pathname, { raw: true, maxBytes: LARGEST_PIECE, timeoutMs, signal });
        stats.loading.first = performance.now();
        const isBytes = context.responseType === "arraybuffer";
        const data = isBytes ? await response.arrayBuffer() : await response.text();
        if (signal.aborted) return;
        stats.loading.end = performance.now();
        stats.loaded = stats.total = isBytes ? (data as ArrayBuffer).byteLength : (data as string).length;
        if (response.ok)
          callbacks.onSuccess({ url: context.url, data, code: response.status }, stats, context, response);
        else callbacks.onError({ code: response.status, text: response.statusText }, context, response, stats);
      } catch (error) {
        if (!signal.aborted) callbacks.onError({ code: 0, text: String(error) }, context, null, stats);
      }
    }

    abort(): void {
      this.stats.aborted = true;
      this.#ends.abort();
    }

    destroy(): void {
      this.abort();
      this.context = null;
    }
  };
