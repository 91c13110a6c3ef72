import type { IncomingMessage } from "node:http";
import { setTimeout as after } from "node:timers/promises";
import { isStrangersPage } from "#shared/strangers-page.ts";
import type { DeviceRoute } from "../device/device-route.ts";
import { linkSignals } from "../device/link-signals.ts";
import { newAgents, openHttp } from "../device/open-http.ts";
import { DeviceNoResponseError, runRoutedRequest } from "../device/routed-request.ts";
import { LAN_CONNECT_MS, type RoutedDevice } from "../device/send-device-request.ts";

/** No way led to the file within the time. */
export class DeviceMediaStreamBroken extends Error {
  constructor() {
    super("Device media route unavailable");
  }
}

export type OpenUpstream = (
  url: string,
  asked: { method: string; headers: Record<string, string>; headersTimeoutMs: number; connectMs: number | undefined },
  signal: AbortSignal,
) => Promise<IncomingMessage>;

const agents = newAgents(16);

/** Opens an address of the device; resolves once the response's headers are there. */
export const openUpstream: OpenUpstream = (url, { headersTimeoutMs, ...asked }, signal) =>
  openHttp({ ...asked, url, headersMs: headersTimeoutMs, agents }, signal);

export type OpenOptions = { open: OpenUpstream; headersTimeoutMs: number };

const RETRY_DELAY_MS = 500;

export const aborted = () => new DOMException("Device media request aborted", "AbortError");

/**
 * Opens a path on the device's best way and tries on until the budget is used up. Any answer counts, whatever its
 * status. A response over the local network breaks off as soon as that way is lost, so that its reader can go on over
 * another one.
 */
export async function openOnRoute(
  device: RoutedDevice,
  pathWithQuery: string,
  method: string,
  headers: Record<string, string>,
  signal: AbortSignal,
  budgetMs: number,
  { open, headersTimeoutMs }: OpenOptions,
): Promise<{ upstream: IncomingMessage; route: DeviceRoute }> {
  const file = new URL(pathWithQuery, "http://device").searchParams.get("path");
  const deadline = Date.now() + budgetMs;
  const timeUp = new AbortController();
  const timer = setTimeout(() => timeUp.abort(new DeviceMediaStreamBroken()), Math.max(1, budgetMs));
  const budget = linkSignals([signal, device.lifetime.signal, timeUp.signal]);

  const openOnce = async (route: DeviceRoute, interrupt: AbortSignal | undefined) => {
    const attempt = linkSignals([budget.signal, interrupt]);
    try {
      const upstream = await open(
        route.transferBaseUrl + pathWithQuery,
        {
          method,
          headers,
          headersTimeoutMs: Math.max(1000, Math.min(headersTimeoutMs, deadline - Date.now())),
          connectMs: route.kind === "lan" ? LAN_CONNECT_MS : undefined,
        },
        attempt.signal,
      );
      if (upstream.statusCode === 200 && file !== null && isStrangersPage(file, (name) => upstream.headers[name])) {
        upstream.destroy();
        throw new Error("somebody else answers");
      }
      endWith(interrupt, upstream);
      endWith(signal, upstream);
      return { upstream, route };
    } catch (error) {
      budget.signal.throwIfAborted();
      throw new DeviceNoResponseError(error);
    } finally {
      attempt.release();
    }
  };

  try {
    for (;;) {
      try {
        return await runRoutedRequest(device.pool, { path: pathWithQuery, signal: budget.signal }, openOnce);
      } catch (error) {
        if (signal.aborted) throw aborted();
        budget.signal.throwIfAborted();
        if (Date.now() + RETRY_DELAY_MS >= deadline) throw error;
        await after(RETRY_DELAY_MS, undefined, { signal: budget.signal }).catch(() => {});
      }
    }
  } finally {
    clearTimeout(timer);
    budget.release();
  }
}

function endWith(signal: AbortSignal | undefined, upstream: IncomingMessage): void {
  const end = () => void upstream.destroy(new DeviceMediaStreamBroken());
  if (signal?.aborted) end();
  signal?.addEventListener("abort", end, { once: true });
  upstream.once("close", () => signal?.removeEventListener("abort", end));
}
