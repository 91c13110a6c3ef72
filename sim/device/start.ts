import { randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { Scope } from "#shared/scope.ts";
import type { DeviceOptions, SimulatedDevice } from "../device-and-cloud.ts";
import { Faults } from "../http/faults.ts";
import { answerTo, workOn } from "./answers/answer.ts";
import { agentHomesOf } from "./agents/agent-homes.ts";
import { appsOf, findApp } from "./apps/apps.ts";
import { lacksBeside, rotateSession } from "./apps/beside.ts";
import { turnTask } from "./apps/tasks.ts";
import { publish, versionsOf } from "./apps/versions.ts";
import { deviceStoreOf } from "./apps/store.ts";
import { askToAct, platformActionsOf } from "./apps/platform-actions.ts";
import { dropConnections, keepAlive } from "./chat/connections.ts";
import { advance, startTurn, stopTurns } from "./chat/live-turn.ts";
import { announce, appendMessage, chatStateOf } from "./chat/state.ts";
import type { Device } from "./device.ts";
import { failProcessing } from "./endpoints/file-work.ts";
import { logsOf } from "./endpoints/diagnostics.ts";
import { answerDiscovery } from "./discovery.ts";
import { dataAccessOf } from "./messengers/data-access.ts";
import { hostedOf } from "./messengers/hosted.ts";
import { onboardingOf } from "./messengers/sessions.ts";
import { messengersOf } from "./messengers/store.ts";
import { changeDisk } from "./files/disks.ts";
import { DeviceFiles } from "./files/device-files.ts";
import { DrawnPictures } from "./files/drawn/drawn-pictures.ts";
import { layFiles } from "./files/folder.ts";
import { snapshotsOf } from "./files/snapshots.ts";
import { guideOf } from "./guide.ts";
import { recall } from "./memory.ts";
import { librarySiteOf } from "./pc-node/library-site.ts";
import { pcNodesOf } from "./pc-node/nodes.ts";
import { firmwareOf } from "./firmware/service.ts";
import { identityOf, publicIdentity, recallIdentity, rememberedIdentity } from "./identity.ts";
import { thingsOf } from "./hardware/things.ts";
import { watchingOf } from "./hardware/watching.ts";
import { Power } from "./power.ts";
import { schedulesOf } from "./schedules/store.ts";
import { revokeAllGrants } from "./tokens.ts";
import { LanSwitch, openWay } from "./ways.ts";

export async function startDevice(options: DeviceOptions): Promise<SimulatedDevice> {
  const { world, cloud, sn, name, host, scenario, pace = 0 } = options;
  const drawn =
    options.files && options.pictures ? new DrawnPictures(options.files, options.pictures, world.now()) : undefined;
  const born = options.memory?.born ?? world.now();
  const device: Device = {
    world,
    cloud,
    sn,
    name,
    host,
    port: DEVICE_API_PORT,
    scope: new Scope(),
    pace,
    power: new Power(),
    upSince: world.now() - 24 * 3_600_000,
    services: "up",
    upgrade: "idle",
    contractVersion: scenario?.device?.contractVersion ?? 4,
    bridge: false,
    clientAccess: options.clientAccess ?? true,
    meetings: options.meetings ?? 0,
    schedules: options.schedules ?? false,
    messengers: options.messengers ?? false,
    files: new DeviceFiles(options.files, drawn),
    room: Infinity,
    faults: new Faults(),
    answered: new BoundedMap(1000),
    chat: chatStateOf(born, scenario),
    remembered: { before: options.memory?.rooms ?? {}, now: new Map() },
    born,
    language: options.language ?? "en",
    answers: {
      to: (asked) => answerTo(device, asked),
      workOn: (agentId, prompt) => workOn(device, agentId, prompt),
    },
    onChange: () => options.onChange?.(memory),
  };
  guideOf(device).isNew = options.isNew ?? false;
  const memory = recall(device, options.memory);
  if (options.identity) recallIdentity(device, options.identity);
  identityOf(device).publicName = options.publicName;
  if (!options.memory) await layFiles(device.files, scenario?.files);

  await using starting = new AsyncDisposableStack();
  starting.defer(() => device.scope.end());
  const lan = new LanSwitch(device);
  starting.defer(() => lan.close());
  await lan.settled();
  const tunnel = await openWay(device, "tunnel");
  starting.defer(tunnel.close);
  const relay = await openWay(device, "relay");
  starting.defer(relay.close);
  await answerDiscovery(device, () => lan.on && !options.isFar);
  if (pace > 0) keepAlive(device);
  device.power.onLoss(() => {
    stopTurns(device);
    dropConnections(device, { how: "cut", socket: "all" });
  });
  device.power.onReturn(() => (device.upSince = world.now()));
  device.scope.add(() => {
    stopTurns(device);
    device.onChange();
  });
  // An application that was told of it once knows it by its key.
  if (!options.memory?.identity) device.onChange();
  const running = starting.move();

  return {
    sn,
    host,
    port: device.port,
    files: options.files,
    identity: rememberedIdentity(device),
    identityKey: publicIdentity(device),
    tunnel: { api: tunnel.api.port, firmware: tunnel.firmware.port },
    relay: relay.api.port,
    get name() {
      return device.name;
    },
    get lan() {
      return lan.on;
    },
    set lan(on) {
      lan.turn(on);
    },
    settled: () => lan.settled(),
    power: device.power,
    firmware: firmwareOf(device),
    things: thingsOf(device),
    watching: watchingOf(device),
    quiet: () => snapshotsOf(device).quiet(),
    get services() {
      return device.services;
    },
    set services(services) {
      device.services = services;
    },
    get upgrade() {
      return device.upgrade;
    },
    set upgrade(upgrade) {
      device.upgrade = upgrade;
    },
    get room() {
      return device.room;
    },
    set room(room) {
      device.room = room;
    },
    get contractVersion() {
      return device.contractVersion;
    },
    set contractVersion(version) {
      device.contractVersion = version;
    },
    get bridge() {
      return device.bridge;
    },
    set bridge(open) {
      device.bridge = open;
      // A device that serves the newer contracts also numbers its transcripts.
      if (open) device.chat.traits = { ...device.chat.traits, strictHistory: true };
    },
    get appTargets() {
      return appsOf(device).targets;
    },
    set appTargets(targets) {
      appsOf(device).targets = [...targets];
    },
    get storeFault() {
      return deviceStoreOf(device).fault;
    },
    set storeFault(fault) {
      deviceStoreOf(device).fault = fault;
    },
    askToAct: (asked) => askToAct(device, asked).id,
    lacksBeside: lacksBeside(device),
    besideApp(name) {
      const app = findApp(device, name);
      if (!app) throw new Error(`there is no app ${name}`);
      return {
        get ran() {
          return versionsOf(device, app).ran;
        },
        publish: (note) => void publish(device, app, { "src/style.css": `/* ${note} */\n` }, note),
        turnTask: (id, error) => turnTask(device, app, id, error),
        rotate: (reason) => void rotateSession(device, app, reason),
      };
    },
    get acted() {
      return platformActionsOf(device).done.map(({ app, action }) => `${app} ${action}`);
    },
    get dataAccess() {
      return dataAccessOf(device);
    },
    get hostedChannels() {
      return hostedOf(device);
    },
    get onboarding() {
      return onboardingOf(device);
    },
    get messengers() {
      return messengersOf(device);
    },
    get logs() {
      return logsOf(device);
    },
    get agentHomes() {
      return agentHomesOf(device);
    },
    get guide() {
      return guideOf(device);
    },
    get schedules() {
      return schedulesOf(device);
    },
    computer: pcNodesOf(device),
    librarySite: () => librarySiteOf(device),
    startTurn(id, steps) {
      const session = device.chat.sessions.get(id);
      if (!session || session.live) return false;
      advance(device, session, startTurn(device, session, steps, `turn-${randomUUID()}`));
      return true;
    },
    append(id, { role, content = "" }) {
      const session = device.chat.sessions.get(id);
      if (session) announce(device, session, appendMessage(device, session, { role, text: content }));
      return session !== undefined;
    },
    forgetOwner: () => revokeAllGrants(device),
    clear(id) {
      const session = device.chat.sessions.get(id);
      if (!session || session.live) return false;
      session.turns = [];
      session.generation++;
      device.onChange();
      return true;
    },
    drop: (what) => dropConnections(device, what),
    disk: (how, name) => changeDisk(device, how, name),
    fail: (request, fault) => device.faults.next(request, fault),
    failProcessing: (way, path) => failProcessing(device, way, path),
    close: () => running.disposeAsync(),
  };
}
