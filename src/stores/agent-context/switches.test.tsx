import { expect, onTestFinished, test } from "vitest";
import type { AgentContextSyncSettings, AutoBackupView } from "#shared/agent-context.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { now, set, useAgentContextImportStore } from "./state.ts";
import { loadSettings, setAutoBackupEnabled, setConnected } from "./switches.ts";

/** A host that takes its time, now this much and now that, and refuses some of the calls. */
async function slowHost(refuses: (call: number) => boolean) {
  let calls = 0;
  const backup = { enabled: false, sources: [], localSourceIds: {} } as unknown as AutoBackupView;
  const settings: Pick<AgentContextSyncSettings, "connected"> = { connected: {} };
  const work = async <T,>(change: () => void, answer: () => T): Promise<T> => {
    const call = ++calls;
    await new Promise((resolve) => setTimeout(resolve, (call * 7) % 5));
    if (refuses(call)) throw new Error("AgentContextError: INTERNAL");
    change();
    return structuredClone(answer());
  };
  const agentContext = {
    getAutoBackup: () => Promise.resolve({ ...backup }),
    getSyncSettings: () => Promise.resolve(structuredClone(settings)),
    setConsent: () => Promise.resolve({ status: "granted", updatedAt: 1 }),
    setAutoBackupEnabled: (enabled: boolean) =>
      work(
        () => Object.assign(backup, { enabled }),
        () => backup,
      ),
    setConnected: (agent: "codex", connected: boolean) =>
      work(
        () => Object.assign(settings.connected, { [agent]: connected }),
        () => settings,
      ),
  };
  globalThis.desktop = { agentContext } as unknown as DesktopBridge;
  onTestFinished(() => {
    globalThis.desktop = undefined;
    set(useAgentContextImportStore.getInitialState(), true);
  });
  await loadSettings();
  return { backup, settings };
}

test.each([
  ["none", () => false],
  ["every third", (call: number) => call % 3 === 0],
])("ten quick presses end at the last one, with %s of them refused", async (_, refuses) => {
  const { backup, settings } = await slowHost(refuses);
  const presses: Promise<void>[] = [];
  for (let press = 0; press < 10; press++) {
    presses.push(setAutoBackupEnabled(press % 2 === 0), setConnected("codex", press % 3 === 0));
    if (press % 4 === 3) await new Promise((resolve) => setTimeout(resolve, 3));
  }
  expect(now().autoBackup?.enabled).toBe(true);
  await Promise.all(presses);
  expect(now().autoBackup?.enabled).toBe(backup.enabled);
  expect(now().syncSettings?.connected.codex).toBe(settings.connected.codex);
  if (!refuses(3)) expect([backup.enabled, settings.connected.codex]).toEqual([true, true]);
});
