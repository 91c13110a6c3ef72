import { createSocket } from "node:dgram";
import { expect, onTestFinished, test } from "vitest";
import { readCloudHost } from "#shared/cloud-host-address.ts";
import { isPrivateIpv4 } from "#shared/ipv4.ts";
import { DISCOVERY_MAGIC, DISCOVERY_PORT } from "#shared/lan-discovery.ts";
import { Scope } from "#shared/scope.ts";
import { answerDiscovery } from "#sim/device/discovery.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { addressFor } from "./device-route.ts";
import { broadcastAddresses, lanDiscovery, onThisComputer, parseLanDiscoveryResponse } from "./lan-discovery.ts";

test("three devices are found in one round, and whoever asks meanwhile gets the same", async () => {
  const devices = [await deviceForTest(), await deviceForTest(), await deviceForTest()];
  // Answers everything at once, with words that no device says.
  const liar = createSocket({ type: "udp4", reuseAddr: true });
  liar.on("message", (_, { port, address }) => {
    for (const said of ["", DISCOVERY_MAGIC, `${DISCOVERY_MAGIC}{"nonce":`, "x".repeat(2000)])
      liar.send(said, port, address);
    const answer = { type: "discover_response", nonce: "another", device_sn: "LIAR", port: 9090 };
    liar.send(DISCOVERY_MAGIC + JSON.stringify(answer), port, address);
  });
  await new Promise<void>((resolve) => void liar.bind(DISCOVERY_PORT, resolve));
  onTestFinished(() => void liar.close());

  const discover = lanDiscovery(onThisComputer());
  let found: Awaited<ReturnType<typeof discover>> = [];
  const round = async () => {
    const begun = performance.now();
    const first = discover();
    const second = await new Promise<ReturnType<typeof discover>>((resolve) => {
      void discover(2000, () => resolve(discover(undefined, () => {})));
    });
    found = await first;
    return { isSame: second === found, isShort: performance.now() - begun < 1900, found };
  };
  const all = devices.map(({ device: { sn, host, port } }) => ({ deviceSn: sn, host, port }));
  // A busy computer may answer too late for one round.
  await expect.poll(round).toEqual({ isSame: true, isShort: true, found: expect.arrayContaining(all) });
  expect(found.map(({ deviceSn }) => deviceSn)).not.toContain("LIAR");
});

test("where this computer has no broadcasts, one listener answers for all simulated devices", async () => {
  const scope = new Scope();
  onTestFinished(() => scope.end());
  const devices = ["127.0.0.1", "127.0.0.2"].map((host, at) => ({ sn: `MVT${at}`, host, port: 9090, scope }));
  for (const device of devices) await answerDiscovery(device, () => true, false);
  const discover = lanDiscovery(onThisComputer("win32"));
  const all = devices.map(({ sn, host, port }) => ({ deviceSn: sn, host, port }));
  await expect.poll(() => discover()).toEqual(expect.arrayContaining(all));
});

test("each network of this computer is asked, whichever adapter the system prefers", () => {
  const on = (address: string, netmask: string, internal = false) => [
    { address, netmask, internal, family: "IPv4" as const, mac: "", cidr: null },
  ];
  const six = { address: "fe80::1", netmask: "ffff::", internal: false, family: "IPv6" as const, mac: "", cidr: null };
  const adapters = {
    lo: on("127.0.0.1", "255.0.0.0", true),
    virtual: on("192.168.56.1", "255.255.255.0"),
    wifi: [...on("10.20.37.5", "255.255.252.0"), { ...six, scopeid: 0 }],
    tunnel: on("10.8.0.2", "255.255.255.255"),
  };
  expect(broadcastAddresses(adapters)).toEqual(["255.255.255.255", "192.168.56.255", "10.20.39.255"]);
});

const reply = { type: "discover_response", nonce: "n", device_sn: " mvt-1 ", port: 9090, more: 1 };
const packet = (change: object = {}) => Buffer.from(DISCOVERY_MAGIC + JSON.stringify({ ...reply, ...change }));

test.each<[string, Buffer, string, boolean]>([
  ["an answer", packet(), "192.168.1.4", true],
  ["another round's answer", packet({ nonce: "m" }), "192.168.1.4", false],
  ["a public source", packet(), "8.8.8.8", false],
  ["a loopback source", packet(), "127.0.0.1", false],
  ["a serial number with a blank inside", packet({ device_sn: "a b" }), "10.0.0.1", false],
  ["a serial number of 65 characters", packet({ device_sn: "a".repeat(65) }), "10.0.0.1", false],
  ["no port", packet({ port: 0 }), "10.0.0.1", false],
  ["too many bytes", packet({ more: "x".repeat(1024) }), "10.0.0.1", false],
  ["the plain prefix", Buffer.from(DISCOVERY_MAGIC), "10.0.0.1", false],
])("%s", (_, bytes, source, accepted) => {
  const device = { deviceSn: "mvt-1", host: source, port: 9090 };
  expect(parseLanDiscoveryResponse(bytes, source, "n")).toEqual(accepted ? device : null);
});

test.each([
  [" Box.Example.COM ", "box.example.com"],
  ["8.8.8.8", "8.8.8.8"],
  ["08.8.8.8", ""],
  ["box.example.com:80", ""],
  ["http://box.example.com", ""],
  ["me@box.example.com", ""],
  ["localhost", ""],
  ["box", ""],
  ["box.local", ""],
  ["box.example.com.", ""],
  ["bücher.example", ""],
  ["[::1]", ""],
  ["10.1.2.3", ""],
  ["192.168.1.1", ""],
  ["198.19.0.1", ""],
  [undefined, ""],
])("cloud host %s", (given, read) => {
  expect(readCloudHost(given)).toBe(read);
});

test("an address leads only to where its kind of device can be", () => {
  const addresses = ["100.63.255.255", "100.64.0.1", "100.127.0.1", "100.128.0.1", "1.2.3", "256.0.0.1", "224.0.0.1"];
  expect(addresses.filter(isPrivateIpv4)).toEqual(["100.64.0.1", "100.127.0.1", "224.0.0.1"]);
  const base = (shape: "cloud" | "device", host: string, port = 9090) => addressFor(shape, { host, port })?.baseUrl;
  expect(base("device", "192.168.1.4")).toBe("http://192.168.1.4:9090");
  expect(base("cloud", "box.example.com", 80)).toBe("http://box.example.com:80");
  expect(base("cloud", "Box.Example.com", 80)).toBe("http://Box.Example.com:80");
  const wrong = [
    base("device", "8.8.8.8"),
    base("cloud", "10.0.0.1"),
    base("device", "127.0.0.1"),
    base("device", "10.0.0.1", 0),
  ];
  expect(wrong).toEqual([undefined, undefined, undefined, undefined]);
});
