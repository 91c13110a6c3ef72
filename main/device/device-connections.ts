import { randomUUID } from "node:crypto";
import type { Caller, Log, Page, ShellWindow } from "#platform/shell.ts";
import { deviceCalls, lanDiscoveryCalls, localFetchCalls } from "#shared/bridge/device-calls.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import type { DesktopRoute } from "#shared/device-route.ts";
import { isRecord } from "#shared/readers.ts";
import type { Serve } from "../bridge/serve.ts";
import { answeringRoute } from "./answering-route.ts";
import { type Device, DeviceRegistry, type OpenTunnels, shownRoute } from "./device-registry.ts";
import { readRequestFields, validateRequest } from "./device-request.ts";
import { lanDiscovery, onThisComputer } from "./lan-discovery.ts";
import { sendLocalHttp } from "./local-http.ts";
import { PageRequests } from "./page-requests.ts";
import { sendTo } from "./send-to.ts";
import type { WatchRequest } from "./watched-request.ts";
import { type Devices, isDetached, mayReach, mayUse } from "./window-rights.ts";

type Options = {
  log: Log;
  settings: Readonly<Record<string, string | undefined>>;
  openTunnels?: OpenTunnels | undefined;
  watchRequest?: WatchRequest | undefined;
  /** Whether a page has opened the tunnel that begins at this address, towards a device that it may use. */
  ownsTunnel?: ((caller: Caller, address: string) => boolean) | undefined;
};

/** Answers what pages ask about devices, and keeps the ways to them. `end` waits for what pages still write. */
export function serveDeviceConnections(
  serve: Serve,
  { log, settings, openTunnels, watchRequest, ownsTunnel }: Options,
): { devices: Devices; end: () => Promise<void> } {
  const simulated = settings[SIMULATED_HOME_SETTING] === "1";
  const discover = lanDiscovery(simulated ? onThisComputer() : {});
  const requests = new PageRequests();
  const known = new WeakSet<Page>();
  const devices = new DeviceRegistry<Page>({
    discover,
    loopbackToo: simulated,
    openTunnels,
    onRoute: (sn, route) => {
      log("info", `[device] ${sn} is ${route ? `reached by "${route.kind}"` : "out of reach"}`);
      events.onRouteChanged({ sn, route });
    },
  });

  /** From its first word about devices on, the host follows whether the page can be seen, and when it goes. */
  const meet = ({ page, window }: Caller): Page => {
    if (known.has(page)) return page;
    known.add(page);
    const see = ({ visible, mode } = window.state) => devices.see(page, visible && mode !== "minimized");
    see();
    page.life.add(window.on("state", ({ now }) => see(now)));
    page.life.add(() => devices.leave(page));
    return page;
  };

  const deviceFor = (window: ShellWindow, sn: string) => (mayUse(devices, window, sn) ? devices.get(sn) : undefined);

  const events = serve(deviceCalls, {
    syncBindings: (epoch, revision, listed, caller) => {
      const mine = listed.filter(({ sn }) => mayUse(devices, caller.window, sn));
      // Where its device lies is for the main window to say: a detached chat can't lead the host anywhere.
      const named = isDetached(caller.window)
        ? mine.map(({ sn, shape }) => ({ sn, shape, addresses: [], peerId: null }))
        : mine;
      devices.syncBindings(meet(caller), epoch, revision, named);
      // A page that was loaded anew hasn't heard of the ways that stand, nor of the devices that are away.
      for (const { sn } of named) {
        const device = devices.get(sn);
        const route = currentRoute(device) ?? null;
        if (route || device?.isMissed) events.onRouteChanged({ sn, route }, caller.window);
      }
    },
    setPeerId: (epoch, revision, sn, peerId, caller) => {
      devices.setPeerId(meet(caller), epoch, revision, sn, peerId);
    },
    select: (serials, caller) => {
      const mine = serials.filter((sn) => mayUse(devices, caller.window, sn));
      devices.select(meet(caller), mine);
    },
    attend: (isAttended, caller) => devices.attend(meet(caller), isAttended),
    prepare: async (sn, deadline, tellLan, { window }) => {
      const device = deviceFor(window, sn);
      const route = device && (await prepareRoute(device, deadline));
      return { route: route ?? null, attemptedLan: Boolean(!route && tellLan && device?.direct.triedLan) };
    },
    currentRoute: (sn, { window }) => provenRoute(deviceFor(window, sn)),
    answeringRoute: async (sn, { window }) => {
      const device = deviceFor(window, sn);
      const route = device && (await answeringRoute(device));
      return route ? shownRoute(device, route) : null;
    },
    reportLanAddress: (sn, host, port) => devices.get(sn)?.direct.report({ host, port }),
    request: async (given, caller) => {
      const request = validateRequest(given);
      const { requestId, bodyBlob } = request;
      const onSent = nowAndThen(bodyBlob?.size, (bytes) => events.onBodySent({ requestId, bytes }, caller.window));
      const told = watchRequest?.(caller.page, request, (next) =>
        sendTo(devices.get(request.sn), { ...next, sn: request.sn, requestId: "" }),
      );
      const result = await sendTo(deviceFor(caller.window, request.sn), request, {
        run: (exchange) => requests.run(caller.page, request, exchange),
        send: (exchange, signal) => sendLocalHttp({ ...exchange, onSent }, signal),
      });
      told?.(result);
      return result;
    },
    cancelRequest: (_, requestId, { page }) => requests.cancel(page, requestId),
  });

  serve(lanDiscoveryCalls, { discover: (timeoutMs) => discover(timeoutMs) });

  serve(localFetchCalls, {
    localFetch: async (given, caller) => {
      const fields = isRecord(given) ? readRequestFields(given) : undefined;
      if (!fields || !isHttpAddress(given.url)) throw new Error("Invalid local request");
      const { url } = given;
      if (!mayReach(devices, caller.window, url) && !ownsTunnel?.(caller, url))
        throw new Error("This window may not reach that address");
      const { origin, pathname, search } = new URL(url);
      const told = watchRequest?.(caller.page, { ...fields, path: pathname + search }, (next) =>
        sendLocalHttp({ ...next, url: origin + next.path }),
      );
      const result = await requests.run(caller.page, { ...fields, requestId: randomUUID() }, (cancelled) =>
        sendLocalHttp({ ...fields, url }, cancelled),
      );
      told?.(result);
      return result;
    },
  });

  return {
    devices,
    end: async () => {
      await requests.written();
      devices.end();
    },
  };
}

const currentRoute = (device: Device | undefined): DesktopRoute | undefined =>
  device?.pool.selected && shownRoute(device, device.pool.selected);

/** What a page opens there says who the user is, so a way that nobody has looked after proves itself first. */
async function provenRoute(device: Device | undefined): Promise<DesktopRoute | null> {
  if (!device?.pool.selected) return null;
  const { pool, lifetime } = device;
  const over = [lifetime.signal, pool.getSnapshot().lan?.lost.signal].filter((signal) => signal !== undefined);
  await pool.waitForRoute({ signal: AbortSignal.any(over) }).catch(() => {});
  const route = pool.selectRoute();
  return route ? shownRoute(device, route) : null;
}

const NEWS_MS = 100;

/** Tells of the last byte, and of the others as often as somebody could see it. */
function nowAndThen(all: number | undefined, tell: (bytes: number) => void): (bytes: number) => void {
  let toldAt = 0;
  return (bytes) => {
    const now = performance.now();
    if (bytes !== all && now - toldAt < NEWS_MS) return;
    toldAt = now;
    tell(bytes);
  };
}

const LONGEST_PREPARATION_MS = 120_000;

/** Waits for a way until the deadline, or until there is no hope for one. A tunnel takes its time. */
async function prepareRoute(device: Device, deadline: number): Promise<DesktopRoute | undefined> {
  const begun = performance.now();
  const left = Math.min(Math.max(1, deadline - Date.now()), LONGEST_PREPARATION_MS);
  const signal = AbortSignal.any([device.lifetime.signal, AbortSignal.timeout(left)]);
  while (!signal.aborted) {
    try {
      const route = await device.pool.waitForRoute({ signal });
      if (await device.direct.isStillOwn(route, begun)) return shownRoute(device, route);
    } catch {
      if (!device.pool.getSnapshot().p2pRebuilding) return undefined;
    }
  }
  return undefined;
}

const isHttpAddress = (address: unknown): address is string =>
  typeof address === "string" && URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
