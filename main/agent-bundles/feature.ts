import { join } from "node:path";
import type { Caller } from "#platform/shell.ts";
import { agentBundleCalls } from "#shared/bridge/agent-bundle-calls.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { outsideProgram } from "../outside-programs/outside-program.ts";
import { ExportCliError, toIpcError } from "./errors.ts";
import { AgentImportExportService } from "./service.ts";

/** Moves whole agents of this computer to a device, as bundles. */
export const agentBundles: Feature = ({ serve, settings, folder, account, devices, quit }) => {
  const service = new AgentImportExportService({
    binaryPath: () =>
      settings["MORVANE_AGENT_EXPORT_BIN"] ||
      outsideProgram("agent-export", {
        setting: "MORVANE_AGENT_EXPORT_BIN",
        settings,
        inDevelopment: `agent-import/agent-export-${process.platform}-${process.arch}`,
      }),
    root: join(folder, "agent-bundles"),
    objectStore: buildSettings.objectStore,
    allowInsecureLoopbackUpload: settings[SIMULATED_HOME_SETTING] === "1",
  });

  /** For as long as the page is there and the same account is signed in. */
  async function during<T>({ page }: Caller, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const scope = account.captureDesktopAccountScope();
    if (!scope) throw new ExportCliError("bad_arguments", "active account context is required");
    const ended = new AbortController();
    const life = page.life.child();
    life.add(() => ended.abort(new Error("the page has gone")));
    const off = scope.subscribe(() => ended.abort(new Error("agent import account context changed")));
    try {
      return await work(ended.signal);
    } finally {
      off();
      life.end();
    }
  }

  const answer = async <T extends object>(work: () => Promise<T>) => {
    try {
      return { ok: true as const, ...(await work()) };
    } catch (error) {
      return { ok: false as const, error: toIpcError(error) };
    }
  };

  const { onProgress } = serve(agentBundleCalls, {
    list: () => answer(async () => ({ agents: await service.listAgents() })),
    build: (agent, caller) =>
      answer(async () => {
        const bundle = await during(caller, (signal) => service.buildBundle(agent, signal));
        // Nobody else knows of the bundle.
        const discard = () => void service.discardBundle(bundle.bundleId);
        caller.page.life.add(discard);
        account.captureDesktopAccountScope()?.subscribe(discard);
        return { bundle };
      }),
    describe: (id) => answer(async () => ({ description: await service.describeBundle(id) })),
    uploadToDevice: (target, caller) =>
      answer(async () => {
        const device = devices.get(target.deviceSn);
        if (!device) throw new ExportCliError("bad_arguments", "the device isn't bound");
        const tell = progressOf(target.bundleId, caller);
        const result = await during(caller, (signal) =>
          service.uploadToDevice(target, {
            origin: async () => (await device.pool.waitForRoute({ signal })).transferBaseUrl,
            signal,
            onSent: tell,
          }),
        );
        return { result };
      }),
    encryptAndUpload: (target, caller) =>
      answer(async () => ({
        result: await during(caller, (signal) =>
          service.encryptAndUpload(target, { signal, onSent: progressOf(target.bundleId, caller) }),
        ),
      })),
    discard: (id) =>
      answer(async () => {
        await service.discardBundle(id);
        return {};
      }),
  });

  function progressOf(bundleId: string, { window }: Caller) {
    return throttled((sentBytes, totalBytes) => onProgress({ bundleId, sentBytes, totalBytes }, window));
  }

  void service.sweepLeftoverBundles();
  quit.addStep("others", () => service.discardAllSync());
};

/** A page needs no more than a few steps each second. */
function throttled(tell: (sentBytes: number, totalBytes: number) => void): typeof tell {
  let last = -Infinity;
  return (sentBytes, totalBytes) => {
    if (performance.now() - last < 200) return;
    last = performance.now();
    tell(sentBytes, totalBytes);
  };
}
