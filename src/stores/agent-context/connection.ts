import type { AgentContextImportSnapshot, AgentId, ConflictChoice, ImportConnection } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { prepareFileTransferContext } from "../task-center/run-context.ts";
import { t } from "#src/i18n/content.ts";
import { host, now, set } from "./state.ts";

/** Said like the host says it, so that both are read the same way. */
const refuse = (code: string, detail: string) => new Error(`${code}: ${detail}`);

/** The right to use the connected device. It is asked for each time, and kept nowhere. */
export async function resolveConnection(): Promise<ImportConnection> {
  const client = getCurrentLocalServerClient();
  if (!client) throw refuse("NOT_CONNECTED", "no local-server connection");
  return prepareFileTransferContext(client).catch(() => {
    throw refuse("UNAUTHORIZED", "missing access token");
  });
}

export async function connectionFor({ deviceSn }: Pick<AgentContextImportSnapshot, "deviceSn">) {
  const connection = await resolveConnection();
  if (!snMatches(connection.deviceSn, deviceSn)) throw refuse("DEVICE_MISMATCH", "the app switched to another device");
  return connection;
}

/** The same, where the host can do something without it, too. */
export const connectionIfAny = (one: Pick<AgentContextImportSnapshot, "deviceSn">) =>
  connectionFor(one).catch(() => undefined);

type Wish = {
  agent: AgentId;
  recreate?: boolean;
  paths?: readonly string[] | undefined;
  /** Fails when what it was begun for is over. */
  assertScope?: () => void;
};

/** Lets the host look through an agent's folder. */
export async function prepareOnConnection({ agent, recreate = false, paths, assertScope }: Wish) {
  const bridge = host();
  if (!bridge?.prepare || !bridge.probe) throw refuse("UNSUPPORTED", "this page has no host");
  const probe = await bridge.probe();
  set({ probe });
  const state = probe.agents.find((one) => one.agent === agent)?.state ?? "not_installed";
  if (state !== "ready") throw refuse("SOURCE_UNAVAILABLE", state);
  const connection = await resolveConnection();
  assertScope?.();
  const { deviceName, osUser } = probe;
  const folderName = deviceName || t("content:contextImport.folderOf", { name: osUser });
  return bridge.prepare({ ...connection, agent, recreate, folderName, ...(paths && { paths: [...paths] }) });
}

export async function startOnConnection(
  one: AgentContextImportSnapshot,
  conflictChoice?: ConflictChoice,
  assertScope?: () => void,
) {
  const start = host()?.start;
  if (!start) throw refuse("UNSUPPORTED", "this page has no host");
  const connection = await connectionFor(one);
  assertScope?.();
  return start({ ...connection, importId: one.importId, ...(conflictChoice && { conflictChoice }) });
}

/** Ends an import whatever it does. With its device it is closed there, too. */
export async function cancelOnConnection(importId: string): Promise<AgentContextImportSnapshot | undefined> {
  const one = now().imports.find((known) => known.importId === importId);
  return host()?.cancel?.(importId, one && (await connectionIfAny(one)));
}
