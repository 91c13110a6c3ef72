import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished } from "vitest";
import { buildDefaultDeps } from "#main/agent-context/build-default-deps.ts";
import { createChangedEmitter } from "#main/agent-context/changed-emitter.ts";
import { ContextImportApi } from "#main/agent-context/device-api/context-import-api.ts";
import { DeviceSessions } from "#main/agent-context/device-sessions.ts";
import { AgentContextOrchestrator } from "#main/agent-context/imports/orchestrator.ts";
import type { Surroundings } from "#main/agent-context/imports/surroundings.ts";
import type { AgentContextImportSnapshot, ConflictChoice } from "#shared/agent-context.ts";
import { claudeHome, codexHome } from "#sim/agents/homes.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import type { transferPage } from "./transfer-page.ts";

type Page = Awaited<ReturnType<typeof transferPage>>;

/** Waits are as short as they can be where nothing else depends on them. */
const QUICK: Surroundings["timing"] = {
  pollMs: 50,
  safetyMs: 200,
  enqueueReconcile: { attempts: 3, delayMs: 50 },
  sweepRetry: { attempts: 4, delayMs: 20 },
  vanishRecheckMs: 20,
  settleWaitMs: 60_000,
  autoRetryDelaysMs: [50, 100, 200, 400],
};

const AGENTS = ["codex", "claude_code"] as const;
type Wishes = {
  page: Page;
  /** Holds the agents' homes and what the application keeps. Another start in the same folder goes on there. */
  folder?: string;
  changes?: Partial<Surroundings>;
};

/** A killed application hears no answer any more, and asks nothing. Its code goes on here, so it waits for ever. */
const whileAlive = <Api extends object>(api: Api, isAlive: () => boolean): Api =>
  new Proxy(api, {
    get: (of, name) => {
      const member: unknown = Reflect.get(of, name, of);
      if (typeof member !== "function") return member;
      return async (...given: unknown[]) => {
        const never = new Promise<never>(() => {});
        try {
          return isAlive() ? ((await Reflect.apply(member, of, given)) as unknown) : await never;
        } finally {
          if (!isAlive()) await never;
        }
      };
    },
  });

/** What the device says, also after the application has ended. */
export const asked = ({ baseUrl, accessToken }: Page["session"]) =>
  new ContextImportApi(baseUrl, accessToken, { isOfDevice: () => true });

/** Both sample agents on a computer of their own, and an orchestrator that brings their sessions to the page's device. */
export function startImports({ page, folder = temporaryFolder(), changes = {} }: Wishes) {
  const { host, session } = page;
  const isNew = !existsSync(join(folder, "codex"));
  const [codexPath, claudePath] = [join(folder, "codex"), join(folder, "claude")];
  const homes = isNew ? { codex: codexHome(codexPath), claude_code: claudeHome(claudePath) } : undefined;
  const told: AgentContextImportSnapshot[] = [];
  const sessions = new DeviceSessions((deviceSn) => {
    queueMicrotask(() => sessions.give(deviceSn, session));
    return true;
  });
  const settings = { ...host.settings, CODEX_HOME: codexPath, CLAUDE_CONFIG_DIR: claudePath };
  const onChanged = createChangedEmitter((snapshot) => told.push(snapshot));
  let isDead = false;
  // A request that was lost isn't sent again by a dead application.
  const deviceOriginAllowed: typeof host.devices.deviceOriginAllowed = (...of) =>
    !isDead && host.devices.deviceOriginAllowed(...of);
  const devices = new Proxy(host.devices, {
    get: (of, name) => {
      if (name === "deviceOriginAllowed") return deviceOriginAllowed;
      const member: unknown = Reflect.get(of, name, of);
      return typeof member === "function" ? (member.bind(of) as unknown) : member;
    },
  });
  const around: Surroundings = {
    ...buildDefaultDeps({ ...host, devices, folder, settings }, { sessions, onChanged }),
    timing: QUICK,
    ...changes,
  };
  const { api } = around;
  around.api = (live) => whileAlive(api(live), () => !isDead);
  around.store.grantConsent();
  const imports = new AgentContextOrchestrator(around);
  const end = () => {
    isDead = true;
    imports.dispose();
    around.stager.close();
  };
  onTestFinished(end);

  const one = async (importId: string) =>
    (await imports.list()).imports.find((found) => found.importId === importId) as AgentContextImportSnapshot;
  /** The import once nothing moves any more. Nobody waits for one of a killed application. */
  const ended = async (importId: string) => {
    await expect.poll(async () => isDead || (await one(importId)).status, { interval: 20 }).not.toBe("importing");
    return one(importId);
  };
  const plan = (agent: (typeof AGENTS)[number], folderName = "Laptop") =>
    imports.prepare({ ...session, agent, folderName, recreate: false });
  /** From the look at the agent's folder to the end of the upload. */
  const whole = async (agent: (typeof AGENTS)[number], conflictChoice?: ConflictChoice) => {
    const { importId } = await plan(agent);
    await imports.start({ ...session, importId, conflictChoice });
    return ended(importId);
  };
  return { folder, homes, around, imports, told, one, ended, plan, whole, end };
}
