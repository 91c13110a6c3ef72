import { join } from "node:path";
import { randomUUID } from "node:crypto";
import {
  CRASH_ENDPOINT_SETTING,
  gatewaySettings,
  SIMULATED_HOME_SETTING,
  SOCIAL_SETTINGS,
  TILE_SETTINGS,
  HOSTED_STARTS_SETTING,
  TUNNEL_DOMAIN_SETTING,
  TUNNEL_SERVER_SETTING,
} from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import { OUTSIDE_STAND_IN_SETTING } from "#shared/outside-stand-in.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { SIMULATED_HOSTS_SETTING } from "#shared/simulated-hosts.ts";
import { DEMO_ACCOUNTS_SETTING } from "#shared/demo-accounts.ts";
import { claimAddresses } from "./claim-addresses.ts";
import { CRASH_REPORTS } from "./cloud/crash-reports.ts";
import { HOSTED_START_HOST } from "./cloud/hosted-messengers.ts";
import { startCloud } from "./cloud/start.ts";
import type { SimulatedCloud } from "./cloud/start.ts";
import { outsideStandIn } from "./cloud/outside/pages.ts";
import { trackingSettings } from "./cloud/tracking/gateway.ts";
import { cloudState, emptyState } from "./cloud/state.ts";
import { type Steerable, serveControl } from "./control/control.ts";
import type { Scenario } from "./device/scenario/steps.ts";
import { TUNNEL_DOMAIN } from "./device/endpoints/tunnel-grant.ts";
import { type DeviceMemory, deviceMemory } from "./device/memory.ts";
import { DeviceFiles } from "./device/files/device-files.ts";
import type { Amount } from "./device/files/drawn/drawn-pictures.ts";
import { ageFiles, layFiles } from "./device/files/folder.ts";
import { startDevice } from "./device/start.ts";
import type { CloudForDevices, SimulatedDevice } from "./device-and-cloud.ts";
import { openKeptFolder } from "./kept-folder.ts";
import { forgetful } from "./kept-record.ts";
import { mapTemplates, mapTiles } from "./map-tiles.ts";
import { PHONE_PAGE, phonePages } from "./phone/phone.ts";
import { servePages } from "./pages.ts";
import { startPeerServer } from "./peers.ts";
import { RentedDevices } from "./rented-devices.ts";
import {
  challengedAccounts,
  demoAccounts,
  otherSignIns,
  seededAccounts,
  seededDevices,
  SIMULATED_WECHAT,
} from "./seeds.ts";
import { newWorld } from "./world.ts";
import type { World } from "./world.ts";

export type HomeOptions = {
  /** The folder with the built pages; they are then served to any browser. */
  pages?: string;
  /** The port of the pages; 0 is any free one, none the usual one. */
  port?: number;
  /** What the first device holds and answers, in place of the seeded conversations. */
  scenario?: Scenario;
  /** So many drawn pictures lie on that device; none beside a scenario. */
  pictures?: Amount;
  /** The first device of each region has never talked with its owner, nor have rented ones. */
  isNew?: boolean;
  /** Opens an address through which another process steers the home. */
  control?: boolean;
  /** The folder in which accounts, sign-ins, conversations and files outlive the run. */
  keep?: string;
  /** 0 for tests: scripts stop at holds only. */
  pace?: 0 | 1;
  world?: World;
  /** Told of every code that the cloud would have sent. */
  onCode?: (line: string) => void;
};

export type Home = Awaited<ReturnType<typeof startHome>>;

/** Starts the clouds of both regions and the devices, and whatever the options ask for beside them. */
export async function startHome(options: HomeOptions = {}) {
  const { world = newWorld() } = options;
  await using ends = new AsyncDisposableStack();
  const folder = await openKeptFolder(options.keep);
  ends.defer(folder.release);
  const addresses = await claimAddresses(folder.number);
  ends.defer(addresses.release);
  // With conversations of its own a home has the devices of one family, which both accounts share.
  const seeds = options.scenario ? seededDevices.filter(({ region }) => region === "Global") : seededDevices;
  const plans = planDevices(folder.number ?? addresses.block, addresses.hosts, seeds);
  const devicesIn = (region: Region) => {
    const own = plans.filter((plan) => plan.region === region);
    return (options.scenario || !own.length ? plans : own).map(({ sn }) => sn);
  };

  const clouds: SimulatedCloud[] = [];
  const devices: SimulatedDevice[] = [];
  const peers = await startPeerServer(addresses.clouds);
  ends.defer(peers.close);
  const steerable: Steerable = { world, clouds, devices, peers };
  const [phone, tiles] = [phonePages(steerable), mapTiles(world)];
  const rented = new RentedDevices({
    world,
    folder,
    pace: options.pace ?? 1,
    addresses: addresses.hosts.slice(seededDevices.length),
    number: addresses.block,
    cloud: () => allOf(clouds),
    clouds,
    onStart: (device) => void devices.push(device),
    isNew: options.isNew ?? false,
  });
  ends.defer(rented.close);
  const ownedBefore = new Set<string>();
  for (const region of REGIONS) {
    const kept = await folder.record(`cloud-${region}`, cloudState);
    ends.defer(kept.saved);
    const state = kept.value ?? emptyState();
    for (const { sn } of state.bindings) ownedBefore.add(sn);
    const cloud = await startCloud({
      region,
      world,
      host: addresses.clouds,
      accounts: [
        { ...seededAccounts[region], devices: devicesIn(region), sessions: otherSignIns[region] },
        ...challengedAccounts[region],
      ],
      state,
      startHost: rented.start,
      besides: (incoming) => phone(incoming) ?? tiles(incoming, region),
      onChange: () => kept.save(() => state),
      onDelivery: ({ to, code }) => options.onCode?.(`${region}: the code for ${to} is ${code}`),
    });
    ends.defer(cloud.close);
    cloud.connectorTrouble.beginsEmpty = options.isNew === true;
    clouds.push(cloud);
  }

  for (const [at, { lan, region, firstFiles, madeFiles, pictures = 0, ...plan }] of plans.entries()) {
    const replaced = at === 0 ? options.scenario : undefined;
    const kept = replaced ? forgetful : await folder.record(`device-${at + 1}`, deviceMemory);
    ends.defer(kept.saved);
    const isNew = !replaced && !kept.value;
    const files = await folder.files?.(plan.sn, isNew ? firstFiles : undefined);
    if (files !== undefined && isNew) {
      await layFiles(new DeviceFiles(files), madeFiles);
      await ageFiles(files);
    }
    const device = await startDevice({
      ...plan,
      world,
      cloud: allOf(clouds),
      scenario: replaced ?? plan.scenario,
      pace: options.pace ?? 1,
      pictures: replaced ? (options.pictures ?? 0) : pictures,
      onChange: kept.save,
      isNew: isNew && options.isNew === true && plans.findIndex((other) => other.region === region) === at,
      ...(kept.value && { memory: ownedBefore.has(plan.sn) ? kept.value : withOwner(kept.value) }),
      ...(files !== undefined && { files }),
    });
    ends.defer(device.close);
    device.lan = lan;
    await device.settled();
    const { sn, name, host, port, tunnel, identityKey } = device;
    peers.add(sn, plan.peerId, tunnel);
    device.power.onLoss(() => peers.power(sn, false));
    device.power.onReturn(() => peers.power(sn, true));
    const reported = { sn, name, model: "Tolv", peerId: plan.peerId, identityKey, ...(lan && { lanIp: host, port }) };
    for (const cloud of clouds) cloud.reportDevice(reported);
    devices.push(device);
  }

  const gateways = Object.fromEntries(clouds.map(({ region, url }) => [region, url])) as Record<Region, string>;
  const pages = options.pages ? await servePages(options.pages, options.port, gateways, rented.names) : undefined;
  if (pages) ends.defer(pages.close);
  const control = options.control ? await serveControl(steerable) : undefined;
  if (control) ends.defer(control.close);

  const running = ends.move();
  return {
    world,
    clouds: Object.fromEntries(clouds.map((cloud) => [cloud.region, cloud])) as Record<Region, SimulatedCloud>,
    devices,
    peers,
    /** False when another run has the folder: what happens here then ends with this one. */
    isKept: folder.number !== undefined,
    settings: settingsFor(gateways, peers.address, rented.names),
    /** What the ready line says about this home. */
    ready: {
      ...(pages && { url: `${pages.url}/` }),
      ...(control && { control: control.url }),
      accounts: REGIONS.map((region) => ({ region, ...demoAccounts[region] })),
      devices: devices.map(({ sn, name }) => ({ sn, name })),
      phone: gateways.Global + PHONE_PAGE,
    },
    close: () => running.disposeAsync(),
  };
}

/** Its account has a device that was removed back with the next start, and is let in by it. */
function withOwner({ rooms, ...memory }: DeviceMemory): DeviceMemory {
  const { owner: _dropped, ...others } = rooms ?? {};
  return { ...memory, rooms: others };
}

/** Homes that run side by side hear each other's discovery; their serial numbers keep them apart. */
function planDevices(number: number, hosts: string[], seeds: typeof seededDevices) {
  return hosts.slice(0, seeds.length).flatMap((host, at) => {
    const seed = seeds[at];
    const sn = `MVT${String(number * 1000 + at + 1).padStart(10, "0")}`;
    return seed ? [{ ...seed, sn, host, peerId: `peer-${number}-${at + 1}` }] : [];
  });
}

/** The settings under which the application finds the home. */
function settingsFor(
  gateways: Record<Region, string>,
  peerServer: string,
  rented: Record<string, string>,
): Record<string, string> {
  return {
    ...gatewaySettings(gateways),
    [SIMULATED_HOME_SETTING]: "1",
    [DEMO_ACCOUNTS_SETTING]: JSON.stringify(demoAccounts),
    [TUNNEL_SERVER_SETTING]: peerServer,
    [SIMULATED_HOSTS_SETTING]: JSON.stringify(rented),
    [CRASH_ENDPOINT_SETTING]: gateways.Global + CRASH_REPORTS,
    ...trackingSettings(gateways.Global),
    [OUTSIDE_STAND_IN_SETTING]: outsideStandIn(gateways),
    ...outsidePrograms(),
    [TUNNEL_DOMAIN_SETTING]: TUNNEL_DOMAIN,
    [HOSTED_STARTS_SETTING]: HOSTED_START_HOST,
    [TILE_SETTINGS.gaode]: mapTemplates(gateways).gaode,
    [TILE_SETTINGS.google]: mapTemplates(gateways).google,
    [SOCIAL_SETTINGS.googleClientId]: "sim-google",
    [SOCIAL_SETTINGS.googleAuthorizePage]: `${gateways.Global}/sim/google/authorize`,
    [SOCIAL_SETTINGS.wechatAppId]: SIMULATED_WECHAT.appId,
    [SOCIAL_SETTINGS.wechatCallback]: "https://callback.sim-cloud.example/wechat",
    [SOCIAL_SETTINGS.wechatAuthorizePage]: gateways.CN + SIMULATED_WECHAT.page,
  };
}

/** Windows runs no script by its first line. */
const script = (name: string) =>
  join(import.meta.dirname, "agents", `${name}.${process.platform === "win32" ? "cmd" : "ts"}`);

/** Stand-ins for what an installation brings along, unless somebody has the real ones. */
const outsidePrograms = () => ({
  // Agents run scripts and use other programs by the ways of this system, which Linux has, too.
  MORVANE_DESKTOP_SYSTEM:
    process.env["MORVANE_DESKTOP_SYSTEM"] ?? (process.platform === "linux" ? "darwin" : process.platform),
  MORVANE_QUARN_BIN: process.env["MORVANE_QUARN_BIN"] ?? script("quarn"),
  MORVANE_AGENT_EXPORT_BIN: process.env["MORVANE_AGENT_EXPORT_BIN"] ?? script("agent-export"),
});

/** A device belongs to one account in each region; it asks the cloud that knows the bearer. */
function allOf(clouds: SimulatedCloud[]): CloudForDevices {
  const firstOf = <T>(ask: (cloud: SimulatedCloud) => T | undefined): T | undefined => {
    for (const cloud of clouds) {
      const answer = ask(cloud);
      if (answer !== undefined) return answer;
    }
    return undefined;
  };
  return {
    checkBearer: (bearer, sn) => {
      const checks = clouds.map((cloud) => cloud.checkBearer(bearer, sn));
      return checks.find(({ verdict }) => verdict !== "token_missing") ?? { verdict: "token_missing" };
    },
    issueBindToken: (sn) => {
      const token = randomUUID();
      for (const cloud of clouds) cloud.acceptBindToken(token, sn);
      return token;
    },
    notifyOwner: (...told) => {
      for (const cloud of clouds) cloud.notifyOwner(...told);
    },
    takenBack: () => new Set(clouds.flatMap((cloud) => [...cloud.takenBack()])),
    // Those messengers are offered outside of China only.
    hostedBindings: (sn) => clouds.find(({ region }) => region === "Global")?.hostedBindings(sn),
    connectionsOf: (sn) => clouds.flatMap((cloud) => cloud.connectionsOf(sn)),
    connectorPolicy: (...asked) => firstOf((cloud) => cloud.connectorPolicy(...asked)),
    takeAgentTransfer: (...asked) => firstOf((cloud) => cloud.takeAgentTransfer(...asked)),
    ownConnection: (...asked) => firstOf((cloud) => cloud.ownConnection(...asked)),
    saveOwnConnection: (...asked) => firstOf((cloud) => cloud.saveOwnConnection(...asked)),
  };
}
