import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { codexHome } from "#sim/agents/homes.ts";
import { keepHostInformed } from "#src/stores/auth/tell-host.ts";
import { Scope } from "#shared/scope.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { decideAgent, findAgents, packAgent, sendAgent, stopAgent, useAgentBundles } from "./index.ts";

/** Somebody with a coding agent on this computer, who works with a device. */
async function withAgent(isFar: boolean) {
  vi.stubEnv("CODEX_HOME", codexHome(join(temporaryFolder(), "codex")).path);
  vi.stubEnv("CLAUDE_CONFIG_DIR", temporaryFolder());
  onTestFinished(() => void vi.unstubAllEnvs());
  const { device, home } = await connectedPage();
  const life = new Scope();
  onTestFinished(() => life.end());
  keepHostInformed(life)();
  const { deviceConnections } = globalThis.desktop!;
  const currentRoute = async (sn: string) => {
    const route = (await deviceConnections?.currentRoute?.(sn)) ?? null;
    return route && isFar ? { ...route, kind: "p2p" as const } : route;
  };
  globalThis.desktop = { ...globalThis.desktop, deviceConnections: { ...deviceConnections, currentRoute } };
  await findAgents(device.sn);
  const [agent] = useAgentBundles.getState().agents;
  const copy = async () => {
    const bundle = await packAgent(agent!);
    await sendAgent(agent!.id, bundle!);
    return useAgentBundles.getState().moves[agent!.id]?.step;
  };
  const stepIs = (step: string) => expect.poll(() => useAgentBundles.getState().moves[agent!.id]?.step).toBe(step);
  const asked = (path: RegExp) => home.world.journal.entries.filter((entry) => path.test(entry.path)).length;
  const agents = async () => {
    const all = await getCurrentLocalServerClient()!.getAgents();
    return all.filter(({ name }) => name === "Codex").length;
  };
  return { agent: agent!, copy, stepIs, asked, agents, device, world: home.world };
}

test("a device that has the agent already asks what becomes of it", async () => {
  const { agent, copy, stepIs, agents, asked } = await withAgent(false);
  expect(await copy()).toBe("done");
  const second = copy();
  await stepIs("asked");
  expect(await agents()).toBe(1);
  decideAgent(agent.id, "replace");
  expect([await second, await agents()]).toEqual(["done", 1]);
  expect([asked(/\/chunks\//) > 0, asked(/^\/sim\/agents\//)]).toEqual([true, 0]);
});

test("a device that waits for the answer still gets it when the page is loaded anew", async () => {
  const { agent, copy, stepIs, agents, device } = await withAgent(false);
  expect(await copy()).toBe("done");
  const second = copy();
  await stepIs("asked");
  const nextPage = "./index.ts?next-page";
  const next = (await import(/* @vite-ignore */ nextPage)) as typeof import("./index.ts");
  const stepThere = () => next.useAgentBundles.getState().moves[agent.id]?.step;
  await next.findAgents(device.sn);
  await expect.poll(stepThere).toBe("asked");
  next.decideAgent(agent.id, "keep_both");
  await expect.poll(stepThere).toBe("done");
  expect([await second, await agents()]).toEqual(["done", 2]);
  // What has ended isn't followed again.
  await next.findAgents(device.sn);
  expect(stepThere()).toBeUndefined();
});

test("a device behind a tunnel fetches the agent from the cloud, encrypted", async () => {
  const { copy, agents, asked } = await withAgent(true);
  expect(await copy()).toBe("done");
  expect([await agents(), asked(/\/chunks\//), asked(/^\/sim\/agents\//)]).toEqual([1, 0, 1]);
});

test("an agent of which the device's last answer was lost has arrived, once", async () => {
  const { copy, agents, world } = await withAgent(false);
  world.cuts.next("POST /api/v1/agent-import/uploads/:any/complete", "lost-answer");
  expect([await copy(), await agents()]).toEqual(["done", 1]);
});

const UPLOADS = "/api/v1/agent-import/uploads";

test.each([
  `POST ${UPLOADS}`,
  `PUT ${UPLOADS}/:any/chunks/:any`,
  `POST ${UPLOADS}/:any/complete`,
  "GET /api/v1/agent-import/jobs/:any",
])("an agent that is stopped at %s is on the device exactly when its row says so", async (step) => {
  const { agent, copy, agents, device, world } = await withAgent(false);
  device.fail(step, { hold: "there" });
  const copied = copy();
  await world.holds.held("there");
  stopAgent(agent.id);
  world.holds.release("there");
  expect([undefined, "done"]).toContain(await copied);
  expect(await agents()).toBe((await copied) === "done" ? 1 : 0);
});
