import { mkdir, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { DEVICE_RESOURCE, DEVICE_SCOPE } from "#shared/cloud-protocol.ts";
import { OUTSIDE_STAND_IN_SETTING, standInFor } from "#shared/outside-stand-in.ts";
import { testClient } from "./cloud/test-client.ts";
import { startHome } from "./home.ts";
import type { Home, HomeOptions } from "./home.ts";
import { bearerFor } from "#test/support/simulated-home.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

async function start(options: HomeOptions = {}) {
  const home = await startHome({ pace: 0, ...options });
  onTestFinished(home.close);
  return home;
}

/** Asks the first device as the signed-in Global account. */
async function askDevice(
  home: Home,
  path: string,
  request: RequestInit = {},
): Promise<Record<string, Record<string, unknown>[]>> {
  const [device] = home.devices;
  const base = `http://${device?.host}:${device?.port}/api/v1`;
  const exchanged = await fetch(`${base}/auth/exchange`, {
    method: "POST",
    headers: { "x-cloud-authorization": `Bearer ${bearerFor(home, device?.sn ?? "")}` },
    body: JSON.stringify({ client_type: "desktop", app_instance_id: `mvapp-${"0".repeat(32)}` }),
  });
  const { access_token } = ((await exchanged.json()) as { data: { access_token: string } }).data;
  const answer = await fetch(base + path, { ...request, headers: { authorization: `Bearer ${access_token}` } });
  return ((await answer.json()) as { data: Record<string, Record<string, unknown>[]> }).data;
}

test("homes run side by side, and a signed-in account finds its devices and their conversations", async () => {
  const homes = await Promise.all([start(), start()]);
  expect(new Set(homes.flatMap(({ devices }) => devices.map(({ sn, host }) => sn + host))).size).toBe(8);
  for (const home of homes) {
    expect((await askDevice(home, "/chat/sessions?limit=100"))["sessions"]?.length).toBeGreaterThan(3);
    const [, far] = home.devices;
    const { data: peer } = (await (
      await fetch(`${home.clouds.Global.url}/iot/openapi/p2p/getPeerIdBySn`, {
        method: "POST",
        body: JSON.stringify({ sn: far?.sn }),
      })
    ).json()) as { data: string };
    expect([far?.lan, peer]).toEqual([false, expect.stringMatching(/^peer-/)]);
  }
});

test("another process steers the home through the control address", async () => {
  const home = await start({ control: true });
  const { control = "", devices } = home.ready;
  const ask = async (operation: string, body?: unknown) => {
    const response = await fetch(control + operation, body ? { method: "POST", body: JSON.stringify(body) } : {});
    return { status: response.status, body: response.ok ? await response.json() : undefined };
  };
  const status = async (operation: string, body: unknown) => (await ask(operation, body)).status;
  const [device] = home.devices;
  const health = () =>
    fetch(`http://${device?.host}:${device?.port}/health`).then(
      (response) => response.status,
      () => "unreachable",
    );

  expect(await health()).toBe(200);
  expect((await ask("/log")).body).toMatchObject([{ at: device?.sn, route: "lan", path: "/health", executed: true }]);

  const sn = devices[0]?.sn;
  expect(await status("device", { sn, services: "starting" })).toBe(200);
  expect(await health()).toBe(503);
  expect(await status("device", { sn, lan: false })).toBe(200);
  expect(await health()).toBe("unreachable");

  const waiting = home.world.holds.hold("here");
  expect((await ask("held")).body).toEqual(["here"]);
  expect(await status("release", { name: "here" })).toBe(200);
  await waiting;

  expect(await status("cloud", { clockOffset: 300, dropSigningSessions: true })).toBe(200);
  expect(home.clouds.CN.clockOffset).toBe(300);
  expect(await status("drop", { how: "cut", socket: "all" })).toBe(200);
  const refusals = [
    await status("release", { name: "here" }),
    await status("turn", { session: "nobody's", steps: [{ say: "hi" }] }),
    await status("turn", { session: "nobody's", steps: [{ sya: "hi" }] }),
    await status("device", { sn, services: "asleep" }),
    await status("nothing", {}),
    (await fetch(new URL("/log", control))).status,
  ];
  expect(refusals).toEqual([409, 404, 400, 400, 404, 404]);
});

test("sign-ins and new accounts outlive the run, and the announced accounts always hold", async () => {
  const keep = temporaryFolder();
  const first = await startHome({ pace: 0, keep });
  const { identifier = "" } = first.ready.accounts[0] ?? {};
  const { access_token: bearer, refresh_token } = first.clouds.CN.signIn(identifier);
  const ask = await testClient(first.clouds.CN.url);
  const flow = await ask("POST", "/api/vorn/v1/auth/sign-in-or-up/init", { identifier: "13900000000" });
  await ask("POST", "/api/vorn/v1/auth/sign-in-or-up/send", flow.data);
  const code = first.clouds.CN.outbox[0]?.code;
  expect((await ask("POST", "/api/vorn/v1/auth/sign-in-or-up/verify", { ...flow.data, code })).status).toBe(200);
  const bound = (await ask("GET", "/api/vorn/v1/devices", undefined, { bearer })).data["items"] as { id: string }[];
  expect((await ask("DELETE", `/api/vorn/v1/devices/${bound[0]?.id}`, undefined, { bearer })).status).toBe(200);
  await first.close();

  const second = await start({ keep });
  const again = await testClient(second.clouds.CN.url);
  const refresh = { refresh_token, resource: DEVICE_RESOURCE, scope: DEVICE_SCOPE };
  const refreshed = await again("POST", "/api/vorn/v1/auth/refresh", refresh);
  const { total } = (
    await again("GET", "/api/vorn/v1/devices", undefined, { bearer: String(refreshed.data["access_token"]) })
  ).data;
  expect([refreshed.status, total]).toEqual([200, 2]);
  expect(() => second.clouds.CN.signIn("13900000000")).not.toThrow();
});

test("a device that was removed belongs to its account again at the next start, and lets it in", async () => {
  const keep = temporaryFolder();
  const first = await startHome({ pace: 0, keep });
  const removal = { method: "POST", body: JSON.stringify({ operation_id: "removal" }) };
  expect(await askDevice(first, "/device/unbind", removal)).toMatchObject({ state: "UNBOUND" });
  first.clouds.Global.unbind(first.devices[0]?.sn ?? "");
  first.clouds.Global.changed();
  await first.close();

  expect(await askDevice(await start({ keep }), "/device/unbind")).toMatchObject({ state: "BOUND" });
});

test("conversations outlive the run with what was chosen for them; a turn that was under way ends with what it had said", async () => {
  const keep = temporaryFolder();
  const session = "morvane:u1:main:weekend";
  const files = { "/data/user/other.md": "Of other conversations" };
  await (await startHome({ pace: 0, keep, scenario: { name: "other", files, turns: [] } })).close();
  const first = await startHome({ pace: 0, keep });
  const list = "data/agents/main/output/k3PzWq8LmT2a/packing-list.md";
  expect((await stat(join(keep, "files", first.devices[0]!.sn, list))).isFile()).toBe(true);
  const model = `/agent/agents/main/sessions/morvane:u1:main:heating/model`;
  await askDevice(first, model, { method: "PUT", body: JSON.stringify({ model_id: "max" }) });
  first.devices[0]?.startTurn(session, [{ say: "Pack the boots." }]);
  first.devices[0]?.startTurn(session, [{ say: "And the lamp." }, { hold: "for good" }]);
  await first.close();

  const second = await start({ keep });
  const { messages = [] } = await askDevice(second, `/chat/agents/main/sessions/${session}/history?limit=2`);
  expect(messages.filter(({ kind }) => !kind)).toMatchObject([
    { content: "Pack the boots.", status: "done" },
    { status: "aborted" },
  ]);
  expect(messages.at(-1)).toMatchObject({ content: "And the lamp." });
  const state = await askDevice(second, "/agent/model-state?agent_id=main&session_id=morvane:u1:main:heating");
  expect(state["effective_model_id"]).toBe("max");
});

const CONNECTIONS = "/agent/v1/api/connectors/custom-connections";

test("after a day of making things everything is there at the next start", async () => {
  const keep = temporaryFolder();
  const first = await startHome({ pace: 0, keep });
  const send = (method: string, path: string, body?: object) =>
    askDevice(first, path, { method, ...(body && { body: JSON.stringify(body) }) });
  const picture = "/data/user/Photos/Recipes/IMG_2214.jpg";
  const camera = { camera_id: "garden", name: "Pond", host: "192.168.1.42", port: 554, password: "garden-2026" };
  const source = { source_id: "s", device_key: "k", agent: "codex", device_name: "Laptop", folder_name: "Laptop" };
  for (const [method, path, body] of [
    ["PATCH", "/apps/notes", { display_name: "Our notes" }],
    ["PUT", "/apps/notes/pin"],
    ["DELETE", "/apps/chore-wheel"],
    ["POST", "/file/tags", { name: "Kitchen" }],
    ["POST", "/file/tags/files", { path: picture, tag_id: 1 }],
    ["PUT", "/media/favorites", { path: picture, type: "image", favorite: true }],
    ["POST", "/hardware-connectors/cameras/test-draft", camera],
    ["POST", "/channel/1/toggle", { enabled: false }],
    ["POST", "/context-import/sources", source],
    ["DELETE", "/file/record/seeded-0"],
  ] as const)
    await send(method, path, body);
  const [device] = first.devices;
  device!.firmware.loadModels(["photo-sense"]);
  await expect.poll(() => device!.firmware.models[0]?.status).toBe("installed");
  // What the cloud keeps: a connection of one's own, a listing that was taken back, and a bot that it speaks through.
  const ofCloud = async ({ clouds: { Global }, devices }: Home) => {
    const [ask, { access_token: bearer }] = [await testClient(Global.url), Global.signIn("demo@example.com")];
    const bot = { agent_id: "keeper", agent_name: "Keeper", client_request_id: "yesterday" };
    return {
      send: (path: string, body: object) => ask("POST", path, body, { bearer }),
      connections: async () => (await ask("GET", CONNECTIONS, undefined, { bearer })).data,
      bot: async () =>
        (await ask("POST", `/api/vorn/v1/devices/${devices[0]?.sn}/im/official/telegram`, bot, { bearer })).data[
          "binding_id"
        ],
    };
  };
  const cloud = await ofCloud(first);
  // An older cloud takes it without any ceremony.
  const { otherForms } = first.world;
  first.world.otherForms = true;
  await cloud.send(CONNECTIONS, {
    kind: "custom_api",
    name: "Well",
    base_url: "https://well.example",
    auth_kind: "none",
  });
  first.world.otherForms = otherForms;
  await cloud.send("/agent/v1/api/store/assets/own-household-budget/take-down", {});
  const lists = [
    "/apps/admin/store-submissions",
    "/apps",
    "/file/tags",
    "/media/favorites",
    "/hardware-connectors/cameras",
    "/channel/channels",
    "/context-import/sources",
    "/file/record?limit=4&view=list",
    "/chat/sessions?limit=9",
    "/agent/agents",
  ];
  const stateOf = (home: Home) => Promise.all(lists.map((path) => askDevice(home, path)));
  const before = [await stateOf(first), await cloud.connections(), await cloud.bot()];
  expect(JSON.stringify(before)).toMatch(/taken_down_by_author.*Our notes.*Kitchen.*IMG_2214.*Pond.*Laptop.*Well.*-/);
  await first.close();

  const second = await start({ keep });
  const later = await ofCloud(second);
  expect([await stateOf(second), await later.connections(), await later.bot()]).toEqual(before);
  expect(second.devices[0]?.firmware.models[0]).toMatchObject({ id: "photo-sense", current_version: "2.4" });
});

test("any browser gets the pages, and the clouds below their address; nothing outside the folder", async () => {
  const pages = temporaryFolder();
  await mkdir(join(pages, "pages"));
  await writeFile(join(pages, "pages", "index.html"), "<h1>Tolv</h1>");
  await writeFile(join(pages, "secret.txt"), "secret");
  const { ready } = await start({ pages: join(pages, "pages"), port: 0 });
  const get = async (path: string) => (await fetch(ready.url + path)).text();
  expect(await Promise.all(["", "..%2fsecret.txt", "%2e%2e/secret.txt", "%00", "%"].map(get))).toEqual([
    "<h1>Tolv</h1>",
    "",
    "",
    "",
    "",
  ]);
  // The signature covers the address that the cloud sees, without the prefix.
  const ask = await testClient(`${ready.url}__morvane_us`);
  expect(await ask("GET", "/api/vorn/v1/me?b=2&a=1")).toMatchObject({ status: 401, reason: "AUTH_TOKEN_INVALID" });
});

test("outside pages say for whom they ask, and lead back with what was decided", async () => {
  const { clouds, settings } = await start();
  const open = (address: string) => fetch(standInFor(address, settings[OUTSIDE_STAND_IN_SETTING]));
  const back = `${clouds.CN.url}/back`;
  const asked = `https://slack.com/oauth/v2/authorize?state=s1&redirect_uri=${encodeURIComponent(back)}`;
  const page = await (await open(asked)).text();
  expect(page).toContain("Slack asks for your consent");
  expect(page).toContain("Allow as demo@example.com");
  const decide = async (as: string) => {
    const query = new URLSearchParams({ address: asked, as });
    const answer = await fetch(`${clouds.Global.url}/sim/outside/answer?${query.toString()}`, { redirect: "manual" });
    return answer.headers.get("location")?.replace(/code=[\w-]+/, "code=…");
  };
  expect([await decide("somebody"), await decide("")]).toEqual([
    `${back}?code=…&state=s1`,
    `${back}?error=access_denied&state=s1`,
  ]);
  const unknown = await fetch(`${clouds.Global.url}/sim/outside?address=https%3A%2F%2Felse.example`);
  expect(unknown.status).toBe(404);
});
