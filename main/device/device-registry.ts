import type { BoundDevice } from "#shared/bridge/device-calls.ts";
import type { DesktopRoute } from "#shared/device-route.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import type { ExpectedDevice } from "./check-route.ts";
import { DirectRoute, type DirectRouteOptions } from "./direct-route.ts";
import type { DeviceRoute } from "./device-route.ts";
import { DeviceRoutePool } from "./route-pool.ts";
import type { RoutedDevice } from "./send-device-request.ts";

/** A device of the signed-in account. It lives as long as some page lists it. */
export type Device = RoutedDevice & {
  readonly sn: string;
  readonly peerId: string | null;
  readonly identityKey: string | undefined;
  /** Pages were told that nothing leads there. */
  readonly isMissed: boolean;
  readonly direct: Pick<DirectRoute, "triedLan" | "report" | "isStillOwn">;
};

/** Brings the ways through tunnels to a device into its pool, until they are closed. */
export type OpenTunnels = (
  device: ExpectedDevice & { peerId: string; pool: DeviceRoutePool; isAttended: () => boolean },
) => {
  /** They are in use now, or in doubt. */
  lookAfter: () => void;
  close: () => void;
};

export type RegistryOptions = Omit<DirectRouteOptions, "sn" | "pool" | "onInVain"> & {
  openTunnels?: OpenTunnels | undefined;
  /** The way that is used from now on, or null when none is left. */
  onRoute?: ((sn: string, route: DesktopRoute | null) => void) | undefined;
};

/** What one loaded page says about the devices. The counters begin anew with every page. */
type Share = {
  epoch: number;
  revision: number;
  listed: Map<string, BoundDevice>;
  used: Set<string>;
  seen: boolean;
  attended: boolean;
};

/** A reloaded page lists the same devices again within this time, and finds their ways still standing. */
const RELOAD_MS = 5000;
/** A lost way is often back, or replaced, before anyone needs to know. */
const UNTOLD_LOSS_MS = 500;

/** Every device that some page lists, with the ways to it. `Page` is whatever stands for one loaded page. */
export class DeviceRegistry<Page extends object> {
  /** Windows that show something of one device, with that device. They reach no other. */
  readonly onlyDeviceOf = new WeakMap<object, string>();
  /** The way to it that such a window was opened with. */
  readonly givenOriginOf = new WeakMap<object, string>();
  readonly #options: RegistryOptions;
  readonly #shares = new Map<Page, Share>();
  readonly #devices = new Map<string, KeptDevice>();

  constructor(options: RegistryOptions) {
    this.#options = options;
  }

  get(sn: string): Device | undefined {
    return this.#devices.get(canonicalSn(sn) ?? "");
  }

  /** Whether the host reaches the device at this origin. */
  readonly deviceOriginAllowed = (sn: string, origin: string): boolean => this.get(sn)?.pool.leadsOver(origin) ?? false;

  readonly devicePeer = (sn: string): string | null => this.get(sn)?.peerId ?? null;

  syncBindings(page: Page, epoch: number, revision: number, devices: readonly BoundDevice[]): void {
    const share = this.#shareOf(page);
    if (epoch < share.epoch || (epoch === share.epoch && revision < share.revision)) return;
    Object.assign(share, { epoch, revision, listed: new Map(devices.map((device) => [device.sn, device])) });
    // The newest list says last what a device is.
    this.#shares.delete(page);
    this.#shares.set(page, share);
    this.#gather();
  }

  /** Counts only for the list under which the page looked it up. */
  setPeerId(page: Page, epoch: number, revision: number, sn: string, peerId: string): void {
    const { listed, ...share } = this.#shareOf(page);
    const device = listed.get(sn);
    if (!device || share.epoch !== epoch || share.revision !== revision) return;
    listed.set(sn, { ...device, peerId });
    this.#gather();
  }

  select(page: Page, serials: readonly string[]): void {
    this.#shareOf(page).used = new Set(serials);
    this.#watch();
  }

  /** Whether the user can see the page. */
  see(page: Page, seen: boolean): void {
    this.#shareOf(page).seen = seen;
    this.#watch();
  }

  /** Whether somebody is at the page, or has left it alone for a while. */
  attend(page: Page, attended: boolean): void {
    this.#shareOf(page).attended = attended;
    this.#watch();
  }

  leave(page: Page): void {
    this.see(page, false);
    setTimeout(() => {
      this.#shares.delete(page);
      this.#gather();
    }, RELOAD_MS).unref();
  }

  end(): void {
    this.#shares.clear();
    this.#gather();
  }

  #shareOf(page: Page): Share {
    const known = this.#shares.get(page);
    if (known) return known;
    const share = { epoch: 0, revision: 0, listed: new Map(), used: new Set<string>(), seen: false, attended: true };
    this.#shares.set(page, share);
    return share;
  }

  #gather(): void {
    const listed = new Map<string, BoundDevice>();
    for (const share of this.#shares.values()) {
      for (const device of share.listed.values()) listed.set(device.sn, merged(listed.get(device.sn), device));
    }
    for (const [sn, device] of this.#devices) {
      if (listed.has(sn)) continue;
      this.#devices.delete(sn);
      device.end();
    }
    for (const device of listed.values()) {
      const kept = this.#devices.get(device.sn) ?? new KeptDevice(device.sn, this.#options);
      this.#devices.set(device.sn, kept);
      kept.list(device);
    }
    this.#watch();
  }

  #watch(): void {
    for (const device of this.#devices.values()) {
      const users = [...this.#shares.values()].filter(({ used }) => used.has(device.sn));
      const seen = users.filter(({ seen }) => seen);
      const isAttended = seen.some(({ attended }) => attended);
      device.watch(seen.length > 0, users.length > 0, isAttended);
    }
  }
}

function merged(known: BoundDevice | undefined, newer: BoundDevice): BoundDevice {
  // A window that was loaded a moment ago may know no more than the name.
  if (known && newer.addresses.length === 0 && newer.peerId === null) return { ...newer, ...known };
  if (known?.shape !== newer.shape) return newer;
  const addresses = [...newer.addresses, ...known.addresses];
  return { ...known, ...newer, addresses, peerId: newer.peerId ?? known.peerId };
}

class KeptDevice implements Device {
  readonly sn: string;
  readonly lifetime = new AbortController();
  readonly pool: DeviceRoutePool;
  readonly direct: DirectRoute;
  peerId: string | null = null;
  identityKey: string | undefined;
  isMissed = false;

  readonly #options: RegistryOptions;
  #tunnels: ReturnType<OpenTunnels> | undefined;
  #used: DeviceRoute["kind"] | undefined;
  #telling: NodeJS.Timeout | undefined;

  constructor(sn: string, options: RegistryOptions) {
    this.sn = sn;
    this.#options = options;
    this.pool = new DeviceRoutePool({
      onNeeded: () => {
        this.direct.need();
        // A device that starts is in sight of the tunnels before it answers there.
        if (!this.pool.selected) this.#tunnels?.lookAfter();
      },
      onLanUse: () => this.direct.use(),
      isProven: (route) => this.direct.isProven(route),
      onSelected: (route) => {
        // Where one way has ended, the device itself may be gone.
        if (this.#used === "lan" && route?.kind === "p2p") this.#tunnels?.lookAfter();
        this.#used = route?.kind;
        this.#tell(route);
      },
    });
    const onInVain = () => {
      // A tunnel may still come up.
      if (!this.isMissed && !this.pool.selected && !this.pool.getSnapshot().p2pRebuilding) this.#tell(undefined);
    };
    this.direct = new DirectRoute({ ...options, sn, pool: this.pool, onInVain });
  }

  readonly heardOnLan = (): void => this.direct.hear();
  readonly missed = ({ kind }: DeviceRoute): void => {
    if (kind === "p2p") this.#tunnels?.lookAfter();
    else this.direct.need();
  };

  watch(isSeen: boolean, isAwaited: boolean, isAttended: boolean): void {
    const returns = isAttended && !this.direct.isAttended;
    this.direct.watch(isSeen, isAwaited, isAttended);
    if (returns && this.pool.selected?.kind === "p2p") this.#tunnels?.lookAfter();
  }

  list(device: BoundDevice): void {
    this.direct.list(device);
    if (device.peerId === this.peerId && device.identityKey === this.identityKey) return;
    this.#tunnels?.close();
    this.peerId = device.peerId;
    this.identityKey = device.identityKey;
    this.#tunnels = undefined;
    const { openTunnels } = this.#options;
    if (!device.peerId || !openTunnels) return;
    this.pool.expect("p2p");
    const { sn, identityKey, pool, direct } = this;
    const isAttended = () => direct.isAttended;
    this.#tunnels = openTunnels({ sn, identityKey, peerId: device.peerId, pool, isAttended });
  }

  end(): void {
    this.lifetime.abort(new Error("The device is no longer bound"));
    this.#tunnels?.close();
    this.direct.end();
    clearTimeout(this.#telling);
  }

  #tell(route: DeviceRoute | undefined): void {
    const tell = () => {
      clearTimeout(this.#telling);
      this.#telling = undefined;
      this.isMissed = !route;
      this.#options.onRoute?.(this.sn, route ? shownRoute(this, route) : null);
    };
    if (route) tell();
    else this.#telling ??= setTimeout(tell, UNTOLD_LOSS_MS).unref();
  }
}

/** A way as pages see it. */
export const shownRoute = (
  { peerId }: Pick<Device, "peerId">,
  { kind, baseUrl, transferBaseUrl }: DeviceRoute,
): DesktopRoute => ({ kind, baseUrl, transferBaseUrl, ...(kind === "p2p" && peerId && { peerId }) });
