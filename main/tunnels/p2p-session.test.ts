import { expect, onTestFinished, test, vi } from "vitest";
import { DeviceRoutePool } from "../device/route-pool.ts";
import { P2pSession } from "./p2p-session.ts";
import type { TunnelNode } from "./tunnel-node.ts";

/** A session over a library that does what the test says. Ports count up from 1. */
function sessionForTest(openTunnel: (port: number) => Promise<number> = async (port) => port) {
  const state = { started: true, loggedIn: true, epoch: 1 };
  const library = {
    online: true,
    answers: true,
    verifies: true,
    isAttended: true,
    probes: 0,
    isOnline: async () => library.online,
  };
  const closed: number[] = [];
  let ports = 0;
  let changed = () => {};
  const deletions = new Set<(port: number) => void>();
  let peerEvent = (_peer: string, _event: "up" | "down") => {};
  const node: TunnelNode = {
    getState: () => ({ ...state }),
    start: async () => {},
    subscribe: (listener) => ((changed = listener), () => {}),
    onTunnelDeleted: (listener) => (deletions.add(listener), () => deletions.delete(listener)),
    onPeerEvent: (listener) => ((peerEvent = listener), () => {}),
    openTunnel: () => openTunnel(++ports),
    closeTunnel: (port) => void closed.push(port),
    isPeerOnline: () => library.isOnline(),
  };
  const pool = new DeviceRoutePool();
  pool.expect("p2p");
  const session = new P2pSession({
    node,
    pool,
    peerId: "peer",
    remotePort: 9090,
    isAttended: () => library.isAttended,
    probe: async () => {
      library.probes += 1;
      return library.answers;
    },
    verify: async () => {
      if (!library.verifies) throw new Error("no answer");
    },
    onFatal: () => {},
    log: () => {},
  });
  onTestFinished(() => session.stop());
  session.start();
  const change = (next: Partial<typeof state>) => {
    Object.assign(state, next);
    changed();
    return session.sync();
  };
  const shown = () => pool.selected?.baseUrl.replace("http://127.0.0.1:", "");
  const told = {
    deleted: (port: number) => {
      for (const hear of deletions) hear(port);
    },
    peer: (event: "up" | "down") => peerEvent("peer", event),
  };
  return { session, pool, library, closed, change, shown, told };
}

test("both tunnels stand or none, and a device that can't be asked for its name is asked again", async () => {
  const { session, library, closed, shown } = sessionForTest(async (port) => {
    if (port === 2) throw new Error("refused");
    return port;
  });
  library.verifies = false;
  await session.sync();
  expect([shown(), closed]).toEqual([undefined, [1]]);
  await session.sync();
  expect(shown()).toBeUndefined();
  library.verifies = true;
  await session.sync();
  expect([shown(), closed]).toEqual(["3", [1]]);
  expect(() => session.start()).toThrow("P2P session can only be started once");
});

test("a tunnel that is lost while its partner is being built isn't offered", async () => {
  const home: ReturnType<typeof sessionForTest> = sessionForTest(async (port) => {
    if (port === 2) home.told.deleted(1);
    return port;
  });
  await home.session.sync();
  expect([home.shown(), home.closed]).toEqual(["3", [2]]);
});

test("a silent tunnel is given up only when its peer is away, too", async () => {
  const { session, library, shown, told } = sessionForTest();
  const probe = () => session.probeMain(new AbortController().signal);
  await session.sync();
  library.answers = false;
  await probe();
  expect(shown()).toBe("1");
  library.online = false;
  await probe();
  expect([shown(), session.tunnelAt("http://127.0.0.1:1", 9090)]).toEqual([undefined, null]);
  library.online = true;
  await probe();
  expect(shown()).toBeUndefined();
  library.answers = true;
  await probe();
  expect(shown()).toBe("1");
  told.peer("down");
  expect(shown()).toBeUndefined();
});

test("a tunnel is looked after often only while somebody uses it", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { session, library } = sessionForTest();
  await session.sync();
  const inTwoMinutes = async () => {
    await vi.advanceTimersByTimeAsync(10_000);
    library.probes = 0;
    await vi.advanceTimersByTimeAsync(120_000);
    return library.probes;
  };
  expect(await inTwoMinutes()).toBe(24);
  library.isAttended = false;
  expect(await inTwoMinutes()).toBe(4);
});

test("nobody waits for a device that has been away all the time, however often it is looked for", async () => {
  const { session, pool, library } = sessionForTest();
  Object.assign(library, { online: false, answers: false, verifies: false });
  await session.sync();
  await expect.poll(() => pool.getSnapshot().p2pRebuilding).toBe(false);
  await session.probeMain(new AbortController().signal);
  expect(pool.getSnapshot().p2pRebuilding).toBe(false);
});

test("a device that was only thought to be away is met again as soon as the library is signed in", async () => {
  const { session, library, change, shown, told } = sessionForTest();
  await session.sync();
  // The computer has lost its network; a round that begins there can't tell of what comes after it.
  told.peer("down");
  await change({ loggedIn: false });
  await change({ loggedIn: true });
  await expect.poll(shown).toBe("1");

  const { promise, resolve } = Promise.withResolvers<boolean>();
  library.isOnline = () => promise;
  told.peer("down");
  session.lookAfter();
  library.isOnline = async () => true;
  told.peer("up");
  await expect.poll(shown).toBe("1");
  resolve(false);
});

test("a device that is in sight before it answers is met soon after it does: it starts, and nothing else leads to it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { session, library, shown, told } = sessionForTest();
  await session.sync();
  library.answers = false;
  told.peer("down");
  told.peer("up");
  await vi.advanceTimersByTimeAsync(5000);
  expect(shown()).toBeUndefined();
  library.answers = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(shown()).toBe("1");
});

test("who uses a tunnel keeps it when its partner is lost, but not beyond a restart of the library or the end", async () => {
  const { session, closed, change, shown, told } = sessionForTest();
  await session.sync();
  const lease = session.tunnelAt("http://127.0.0.1:2", 9090);
  const [release, last] = [lease?.acquire(), lease?.acquire()];
  told.deleted(1);
  await session.sync();
  release?.();
  release?.();
  expect([shown(), closed]).toEqual(["3", []]);
  last?.();
  expect(closed).toEqual([2]);

  const outdated = session.acquirePort(4);
  await change({ epoch: 2 });
  expect(shown()).toBe("5");
  outdated();
  await change({ loggedIn: false });
  expect(shown()).toBeUndefined();
  await change({ loggedIn: true });
  expect([shown(), closed]).toEqual(["5", [2]]);
  session.acquirePort(6);
  session.stop();
  session.stop();
  expect(closed).toEqual([2, 5, 6]);
});

test("requests to the firmware share one tunnel, and a failed one is tried again", async () => {
  let isRefused = true;
  const { session } = sessionForTest(async (port) => {
    if (port > 2 && isRefused) throw new Error("refused");
    return port;
  });
  await session.sync();
  await expect(session.otaBaseUrl()).rejects.toThrow("refused");
  isRefused = false;
  const both = [session.otaBaseUrl(), session.otaBaseUrl()];
  expect(await Promise.all(both)).toEqual(Array(2).fill("http://127.0.0.1:4/morvane/ota/v1"));
  expect(session.tunnelAt("http://127.0.0.1:4", 18_828)?.peerId).toBe("peer");
});
