import type { Caller, Page } from "#platform/shell.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { port as readPort } from "#shared/device-route.ts";
import type { FoundTunnel } from "./p2p-session.ts";

type Target = {
  readonly peerId: string;
  readonly remoteHost: string;
  readonly remotePort: number;
  leases: number;
  /** The page has removed it; somebody still needs it. */
  unwanted: boolean;
};
type Owner = { readonly targets: Map<number, Target>; gone: boolean };

type Options = {
  deleteTunnel: (localPort: number) => void;
  /** The host's own tunnels, which pages may use, too. */
  sharedTunnelAt: (caller: Caller, origin: string, remotePort: number) => FoundTunnel | null;
  /** Something is still to be taken back on a device that the page used, perhaps through its tunnels. */
  isCleaning: (page: Page) => boolean;
};

const LOOPBACK = "127.0.0.1";

/** The tunnels that pages have opened, each until nobody uses it any more after its page has gone. */
export class PageTunnels {
  readonly #owners = new Map<Page, Owner>();
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  rememberTunnelOwner(page: Page, localPort: number, peerId: string, remoteHost: string, remotePort: number): void {
    const known = this.#owners.get(page);
    const owner = known ?? { targets: new Map(), gone: false };
    owner.targets.set(localPort, { peerId, remoteHost, remotePort, leases: 0, unwanted: false });
    if (known) return;
    this.#owners.set(page, owner);
    page.life.add(() => {
      owner.gone = true;
      this.settle(page);
    });
  }

  /** Deletes one of the page's tunnels, as soon as nobody needs it. False when it has none there. */
  remove(page: Page, localPort: number): boolean {
    const target = this.#owners.get(page)?.targets.get(localPort);
    if (!target) return false;
    target.unwanted = true;
    this.settle(page);
    return true;
  }

  isOwnedLoopbackTunnelUrl(page: Page, url: unknown): boolean {
    const at = loopbackPort(url);
    return at !== undefined && (this.#owners.get(page)?.targets.has(at) ?? false);
  }

  ownedLoopbackTunnelPeerId(caller: Caller, url: unknown, expectedRemotePort = DEVICE_API_PORT): string | null {
    const at = loopbackPort(url);
    if (at === undefined) return null;
    const own = this.#targetAt(caller.page, at, expectedRemotePort);
    return own?.peerId ?? this.#sharedAt(caller, at, expectedRemotePort)?.peerId ?? null;
  }

  /** Keeps the tunnel open until the result is called; null when it doesn't lead to that peer. */
  acquireOwnedLoopbackTunnelLease(
    caller: Caller,
    url: unknown,
    expectedPeerId: string,
    expectedRemotePort = DEVICE_API_PORT,
  ): (() => void) | null {
    const at = loopbackPort(url);
    if (at === undefined) return null;
    const shared = this.#sharedAt(caller, at, expectedRemotePort);
    if (shared) return shared.peerId === expectedPeerId ? shared.acquire() : null;
    const target = this.#targetAt(caller.page, at, expectedRemotePort);
    if (target?.peerId !== expectedPeerId) return null;
    target.leases += 1;
    let released = false;
    return () => {
      if (released) return;
      released = true;
      target.leases -= 1;
      this.settle(caller.page);
    };
  }

  /** Deletes what the page doesn't want any more, or all that it had once it is gone. */
  settle(page: Page): void {
    const owner = this.#owners.get(page);
    if (!owner || this.#options.isCleaning(page)) return;
    const targets = [...owner.targets];
    if (owner.gone && targets.some(([, { leases }]) => leases > 0)) return;
    for (const [localPort, { unwanted, leases }] of targets) {
      if (!owner.gone && (!unwanted || leases > 0)) continue;
      owner.targets.delete(localPort);
      this.#options.deleteTunnel(localPort);
    }
    if (owner.gone) this.#owners.delete(page);
  }

  /** The library has ended, and all tunnels with it. */
  forgetAll(): void {
    for (const { targets } of this.#owners.values()) targets.clear();
  }

  #targetAt(page: Page, localPort: number, remotePort: number): Target | undefined {
    const target = this.#owners.get(page)?.targets.get(localPort);
    return target?.remoteHost === LOOPBACK && target.remotePort === remotePort ? target : undefined;
  }

  #sharedAt(caller: Caller, localPort: number, remotePort: number): FoundTunnel | null {
    return this.#options.sharedTunnelAt(caller, `http://${LOOPBACK}:${localPort}`, remotePort);
  }
}

/** The port of an address that can be a tunnel's begin: plain HTTP to exactly this computer, without a sign-in. */
function loopbackPort(address: unknown): number | undefined {
  if (typeof address !== "string" || !URL.canParse(address)) return undefined;
  const { protocol, hostname, username, password, port } = new URL(address);
  const fits = protocol === "http:" && hostname === LOOPBACK && !username && !password;
  return fits ? readPort(Number(port)) : undefined;
}
