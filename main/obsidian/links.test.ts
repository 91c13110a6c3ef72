import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { jsonStateFile } from "#platform/state-file.ts";
import { playVault } from "#sim/vault.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { strangerHears } from "#test/support/stranger.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { verifyRoute } from "../device/check-route.ts";
import { sendLocalHttp } from "../device/local-http.ts";
import { keptLinks, ObsidianLinks } from "./links.ts";

type Device = Awaited<ReturnType<typeof deviceForTest>>;
const DOMAIN = "tunnel.example";
const way = { address: `https://study.${DOMAIN}/dav`, region: "overseas" };
type Played = {
  patienceMs?: number;
  open?: (address: string) => Promise<boolean>;
  owner?: string;
  answersAt?: Device;
  isAway?: boolean;
};

/** One start of the application on a computer whose state lies in `folder`. */
function start(
  device: Device,
  folder: string,
  { open, owner = "ann", answersAt = device, isAway = false, patienceMs = 30_000 }: Played = {},
) {
  const { sn, host, port } = device.device;
  const opened: string[] = [];
  const life = { isOver: false };
  const links = new ObsidianLinks({
    file: jsonStateFile(join(folder, "obsidian.json"), keptLinks, () => {}),
    computerName: "Laptop",
    account: () => owner,
    async send(request, signal) {
      // A dead application asks nothing more.
      if (life.isOver) return new Promise<never>(() => {});
      return sendLocalHttp({ ...request, url: `http://${host}:${port}${request.path}` }, signal);
    },
    async provenFolder(wanted, _ips, signal) {
      if (isAway) return undefined;
      const at = `http://${answersAt.device.host}:${answersAt.device.port}`;
      const isProven = verifyRoute(at, { sn: wanted }, signal, { timeoutMs: 5000 });
      return isProven.then(
        () => `${at}/dav/`,
        () => undefined,
      );
    },
    publicDomain: DOMAIN,
    isPublicReady: (_, signal, folder) => folder.isPublic(signal),
    open:
      open ??
      (async (address) => {
        opened.push(address);
        if (!life.isOver) void playVault(address).catch(() => {});
        return true;
      }),
    patienceMs,
  });
  const connect = (agents: string[] = []) =>
    links.connect({ deviceSn: sn, bearer: device.token }, agents, answersAt === device ? way : undefined);
  const disconnect = () => links.disconnect({ deviceSn: sn, bearer: device.token });
  return { links, connect, disconnect, opened, kill: () => void (life.isOver = true) };
}

type Password = { id: number; label: string; last_used_at: number };
const passwordsOf = async (device: Device) => {
  const data = (await device.ask("GET", "/api/v1/dav/credentials"))["data"] as Password[] | { credentials: Password[] };
  return Array.isArray(data) ? data : data.credentials;
};
const isPublic = async (device: Device) =>
  ((await device.ask("GET", "/api/v1/dav/tunnel"))["data"] as { enabled: boolean }).enabled;
/** Of another program on another computer with the same name. */
const addStranger = (device: Device) =>
  device.ask("POST", "/api/v1/dav/credentials", { label: "Obsidian: Laptop 0011" });

test("one click, and a note of the vault lies on the device", async () => {
  const files = temporaryFolder();
  const device = await deviceForTest({ files });
  await addStranger(device);
  const { links, connect, disconnect, opened } = start(device, temporaryFolder());
  const both = await Promise.all([connect(["main"]), connect()]);
  const linked = { ok: true, hasAgentFailed: false, needsRestart: false };
  expect(both).toEqual([linked, linked]);
  expect(opened).toHaveLength(1);
  expect(readFileSync(globSync(join(files, "**/Sunday.md"))[0]!, "utf8")).toContain("The tide turns");
  const access = await device.ask("GET", "/api/v1/agent/agents/main/data-access?source=obsidian");
  expect(access["data"]).toEqual({ level: "read" });
  await connect();
  const { credentialId } = links.state(device.device.sn);
  expect((await passwordsOf(device)).map(({ id }) => id)).toEqual([1, credentialId]);
  expect(await disconnect()).toBe(true);
  expect((await passwordsOf(device)).map(({ id }) => id)).toEqual([1]);
});

test("a password that the device keeps, though with a status of success, isn't told as gone", async () => {
  const device = await deviceForTest({ files: temporaryFolder() });
  const { connect, disconnect } = start(device, temporaryFolder());
  await connect();
  const refusal = { status: 200, json: { code: 76_001, msg: "busy", data: null } };
  for (let time = 0; time < 2; time++) device.device.fail("DELETE /api/v1/dav/credentials/*", refusal);
  await expect(disconnect()).rejects.toThrow();
  expect(await passwordsOf(device)).toHaveLength(1);
  expect(await disconnect()).toBe(true);
  expect(await passwordsOf(device)).toEqual([]);
});

test("whatever is cut off, the next click leaves one password and a vault that works", async () => {
  const wrong = await eachCut(async () => {
    const device = await deviceForTest({ files: temporaryFolder() });
    await addStranger(device);
    await device.ask("PUT", "/api/v1/dav/state", { enabled: false });
    const folder = temporaryFolder();
    // A vault that was cut off itself says nothing more.
    const first = start(device, folder, { patienceMs: 5000 });
    return {
      world: device.world,
      play: () => first.connect(["main"]),
      kill: async () => first.kill(),
      async wrong() {
        const again = await start(device, folder).connect(["main"]);
        if (!again.ok) return `the next click fails: ${again.error}`;
        const [stranger, own, ...others] = await passwordsOf(device);
        if (stranger?.id !== 1 || others.length) return "passwords are missing, or left";
        if (!(await isPublic(device))) return "the vault can't be away from home";
        return own && own.last_used_at > 0 ? undefined : "the vault has another password";
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("what can't be finished is taken back, and says why", async () => {
  const device = await deviceForTest({ files: temporaryFolder() });
  const other = await deviceForTest();
  await device.ask("PUT", "/api/v1/dav/state", { enabled: false });
  const folder = temporaryFolder();
  const ends = async (played: Played) => {
    const end = await start(device, folder, played).connect();
    const { enabled } = (await device.ask("GET", "/api/v1/dav/state"))["data"] as { enabled: boolean };
    return [end.ok || end.error, enabled || (await isPublic(device)), (await passwordsOf(device)).length];
  };
  const answers = (plugin: Parameters<typeof playVault>[1]) => async (address: string) => {
    void playVault(address, plugin);
    return true;
  };
  expect(await ends({ open: async () => false })).toEqual(["no-program", false, 0]);
  expect(await ends({ open: async () => true, patienceMs: 100 })).toEqual(["no-plugin", false, 0]);
  expect(await ends({ open: answers({ refuses: true }) })).toEqual(["refused", false, 0]);
  expect(await ends({ open: answers({ protocolVersion: 1 }) })).toEqual(["old-plugin", false, 0]);
  const asked = other.world.journal.entries.length;
  expect(await ends({ answersAt: other })).toEqual(["unreachable", false, 0]);
  expect(other.world.journal.entries.slice(asked).map(({ path }) => path)).toEqual(["/api/v1/device/info"]);
});

test("a vault that is away gets the public address, which closes with the last password", async () => {
  const device = await deviceForTest({ files: temporaryFolder() });
  const given: unknown[] = [];
  let stolen = "";
  const open = async (opened: string) => {
    const { searchParams } = new URL(opened);
    const door = `http://127.0.0.1:${searchParams.get("port")}/${searchParams.get("ticket")}`;
    void (async () => {
      // All accounts of the computer can read with which address the program was started.
      stolen = await strangerHears(door);
      given.push(await (await fetch(door)).json());
      await fetch(door, { method: "POST", body: JSON.stringify({ ok: true, protocolVersion: 2 }) });
    })();
    return true;
  };
  const { links, connect, disconnect } = start(device, temporaryFolder(), { isAway: true, open });
  expect(await connect()).toMatchObject({ ok: true });
  const address = `https://study.${DOMAIN}/dav/`;
  expect(given).toMatchObject([{ address, endpoints: { public: address } }]);
  expect(stolen).toBe("refused");
  expect(await isPublic(device)).toBe(true);
  expect(await disconnect()).toBe(true);
  expect(await isPublic(device)).toBe(false);
  const right = { deviceSn: device.device.sn, bearer: device.token };
  for (const wrong of [
    "http://study.tunnel.example/dav",
    "https://study.tunnel.example:8443/dav",
    "https://tunnel.example/dav",
    "https://study.tunnel.example.evil.example/dav",
    "https://study.tunnel.example/dav/../files",
    "https://me@study.tunnel.example/dav",
  ])
    expect(await links.connect(right, [], { ...way, address: wrong })).toEqual({ ok: false, error: "unreachable" });
  expect(given).toHaveLength(1);
});
