import { randomBytes } from "node:crypto";
import { count, filledText, finite, flag, list, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";
import type { SimulatedCloud } from "../cloud/start.ts";
import type { Drop } from "../device/scenario/steps.ts";
import { steps } from "../device/scenario/read.ts";
import type { SimulatedDevice } from "../device-and-cloud.ts";
import { findRoute, noBody, routesOf } from "../http/routes.ts";
import { serve } from "../http/serve.ts";
import type { Listener, Reply } from "../http/serve.ts";
import { scan } from "../phone/phone.ts";
import type { PeerServer } from "../peers.ts";
import { seededAccounts } from "../seeds.ts";
import type { World } from "../world.ts";

export type Steerable = { world: World; clouds: SimulatedCloud[]; devices: SimulatedDevice[]; peers: PeerServer };

/** Null when absent. Unlike an optional field, a value that can't be read refuses the request. */
const given =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    value === undefined ? null : reader(value);

const done: Reply = { status: 200, json: { ok: true } };
const refused = (status: number, message: string): Reply => ({ status, json: { ok: false, message } });

const route = routesOf<Steerable>();

const operations = [
  route("GET", "/log", noBody, (_asked, { world }) => ({ status: 200, json: world.journal.entries })),
  route("GET", "/held", noBody, (_asked, { world }) => ({ status: 200, json: world.holds.names })),
  route("POST", "/release", record({ name: filledText() }), ({ body }, { world }) =>
    world.holds.release(body.name) ? done : refused(409, "nothing is held there"),
  ),
  route(
    "POST",
    "/drop",
    record({
      how: oneOf("cut", "close", "half-open"),
      socket: given(oneOf("chat", "events", "all")),
      code: given(count),
      refuse: given(count),
    }),
    ({ body }, { devices }) => {
      for (const device of devices) device.drop(withoutNulls(body) as Drop);
      return done;
    },
  ),
  route("POST", "/turn", record({ session: filledText(), steps }), ({ body }, { devices }) =>
    devices.some((device) => device.startTurn(body.session, body.steps)) ? done : refused(404, "no such session"),
  ),
  route(
    "POST",
    "/device",
    record({
      sn: filledText(),
      lan: given(flag),
      services: given(oneOf("starting", "up", "draining")),
      upgrade: given(oneOf("idle", "upgrading")),
      contractVersion: given(count),
      bridge: given(flag),
      /** Whether tunnels lead to the device. */
      peer: given(flag),
      power: given(flag),
    }),
    async ({ body: { sn, peer, power, ...changes } }, { devices, peers }) => {
      const device = devices.find((known) => known.sn === sn);
      if (!device) return refused(404, "no such device");
      Object.assign(device, withoutNulls(changes));
      if (peer !== null) peers.turn(sn, peer);
      if (power === true) device.power.back();
      if (power === false) device.power.cut();
      await device.settled();
      return done;
    },
  ),
  // How its scheduled tasks differ from those of a device of today.
  route(
    "POST",
    "/schedules",
    record({
      sn: filledText(),
      isOld: given(flag),
      repeatsCursor: given(flag),
      refusedWords: given(list(text(200))),
    }),
    ({ body: { sn, ...traits } }, { devices }) => {
      const device = devices.find((known) => known.sn === sn);
      if (!device) return refused(404, "no such device");
      Object.assign(device.schedules.traits, withoutNulls(traits));
      return done;
    },
  ),
  // What an agent asks of the owner's computer. Answers what that said.
  route(
    "POST",
    "/computer",
    record({
      sn: given(filledText()),
      action: filledText(64),
      params: given(plainRecord),
      session: given(filledText()),
      withinMs: given(count),
    }),
    async ({ body: { sn, action, ...wish } }, { devices }) => {
      const device = sn === null ? devices.find(({ computer }) => computer.node) : devices.find((one) => one.sn === sn);
      if (!device?.computer.node) return refused(404, "no computer is connected");
      const { params = {}, ...how } = withoutNulls(wish);
      const site = await device.librarySite();
      const named = JSON.parse(JSON.stringify(params).replaceAll("{library}", site)) as Record<string, unknown>;
      return { status: 200, json: await device.computer.command(action, { ...how, params: named }) };
    },
  ),
  route("GET", "/computer", noBody, (_asked, { devices }) => ({
    status: 200,
    json: devices.flatMap(({ sn, computer }) => (computer.node ? [{ sn, ...computer.node, sent: computer.sent }] : [])),
  })),
  // What an agent writes down by itself, and how the device makes and deletes agents.
  route(
    "POST",
    "/agents",
    record({
      sn: filledText(),
      learn: given(
        record({ agent: filledText(), list: optional(oneOf("user", "memory")), title: text(), body: text() }),
      ),
      creationTakes: given(count),
      busy: given(list(text(200))),
    }),
    ({ body: { sn, learn, ...traits } }, { devices }) => {
      const homes = devices.find((known) => known.sn === sn)?.agentHomes;
      if (!homes) return refused(404, "no such device");
      if (learn) homes.learn(learn.agent, { title: learn.title, body: learn.body }, learn.list);
      Object.assign(homes, withoutNulls(traits));
      return done;
    },
  ),
  // As when somebody stands at the device with a disk.
  route(
    "POST",
    "/disk",
    record({ sn: filledText(), name: filledText(255), how: oneOf("plug", "pull", "swap", "busy", "free") }),
    async ({ body: { sn, name, how } }, { devices }) => {
      const device = devices.find((known) => known.sn === sn);
      return (await device?.disk(how, name)) ? done : refused(404, "no such disk");
    },
  ),
  // What the cloud tells an account of by itself; `kind` is one of those in `samples.ts`, or anything beside its fields.
  route("POST", "/notice", plainRecord, ({ body: { account, ...notice } }, { clouds }) => {
    for (const cloud of clouds) {
      cloud.notify(typeof account === "string" ? account : seededAccounts[cloud.region].identifier, notice);
    }
    return done;
  }),
  // As the phone's page does; `how` is one of the choices that it shows.
  route("POST", "/scan", record({ text: filledText(), how: given(text(64)) }), async ({ body }, home) => ({
    status: 200,
    json: await scan(home, body.text, body.how ?? undefined),
  })),
  // Everything that was ordered, with its charges, refunds and deliveries.
  route("GET", "/purchases", noBody, (_asked, { clouds }) => ({
    status: 200,
    json: clouds.flatMap(({ region, purchases }) => purchases.all.map((order) => ({ region, ...order }))),
  })),
  // Prices rise by so many of the smallest units, orders come in another currency, cards ask their owner.
  route(
    "POST",
    "/prices",
    record({ dearer: given(count), currency: given(text(3)), cardAsks: given(flag), cardMissing: given(flag) }),
    ({ body }, { clouds }) => {
      for (const { purchases } of clouds) Object.assign(purchases.trouble, withoutNulls(body));
      return done;
    },
  ),
  // Seconds. What comes due by then has happened when this answers.
  route("POST", "/clock", record({ ahead: finite }), async ({ body }, { world }) => {
    await world.putForward(body.ahead * 1000);
    return { status: 200, json: { ok: true, now: new Date(world.now()).toISOString() } };
  }),
  route(
    "POST",
    "/cloud",
    record({ clockOffset: given(finite), dropSigningSessions: given(flag), unbind: given(filledText()) }),
    ({ body }, { clouds, devices }) => {
      devices.find(({ sn }) => sn === body.unbind)?.forgetOwner();
      for (const cloud of clouds) {
        if (body.clockOffset !== null) cloud.clockOffset = Math.trunc(body.clockOffset);
        if (body.dropSigningSessions) cloud.dropSigningSessions();
        if (body.unbind !== null) cloud.unbind(body.unbind);
      }
      return done;
    },
  ),
];

/** An address through which another process steers the home. Who doesn't know the key in its path learns nothing. */
export async function serveControl(home: Steerable): Promise<Listener> {
  const key = randomBytes(24).toString("base64url");
  const listener = await serve({
    answer: async (incoming) => {
      const [, given, ...rest] = incoming.path.replace(/\/{2,}/g, "/").split("/");
      if (given !== key) return { status: 404 };
      const found = findRoute(operations, { ...incoming, path: `/${rest.join("/")}` });
      if (!found) return refused(404, "no such operation");
      const reply = await found.route.run(incoming, found.params, home);
      return reply === "malformed" ? refused(400, "the body can't be read") : reply;
    },
  });
  return { ...listener, url: `${listener.url}/${key}/` };
}

function withoutNulls(value: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(value).filter(([, item]) => item !== null));
}
