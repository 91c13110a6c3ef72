import { snMatches } from "#shared/device-serial.ts";
import { deviceBindingName, bindingOf } from "#src/services/devices/index.ts";
import {
  type LocalServerClient,
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { usePortableMemoryStore } from "./store.ts";

const memory = () => desktop()?.portableMemory;
const account = () => tokenStorage.getUserSub();

/** How the connected device is reached, for the host's copies of the days. */
function activeTransport() {
  const { phase, result } = useConnectionStore.getState();
  if (phase !== "connected" || !result) return null;
  const { deviceSn, mode, peerId } = result;
  const device = bindingOf(useRelayStore.getState().devices, deviceSn);
  const targetDeviceName = device && deviceBindingName(device);
  const common = { deviceSn, ...(targetDeviceName && { targetDeviceName }) };
  if (mode === "p2p") return { ...common, mode, ...(peerId && { peerId }) };
  const url = URL.parse(result.baseUrl);
  if (!url || url.username || url.password || url.search || url.hash || url.pathname !== "/") return null;
  return mode === "lan"
    ? { ...common, mode, host: url.hostname }
    : { ...common, mode, gatewayBaseUrl: `${url.origin}/` };
}

const MOST_CREDENTIALS = 76_002;

/** Why the device gave no right to write; never what it said. */
function credentialFailureCode(error: unknown): string {
  const code = error instanceof LocalServerError ? error.code : undefined;
  const status = error instanceof LocalServerError || error instanceof LocalHttpError ? error.httpStatus : undefined;
  if (code === MOST_CREDENTIALS) return "dav-credential-limit";
  if (status === 401 || status === 403) return "dav-credential-auth";
  if (status === 404 || status === 405 || status === 501) return "dav-credential-unavailable";
  if (error instanceof LocalTransportError)
    return error.transportCode === "timeout" ? "dav-credential-timeout" : "waiting-for-backup-device";
  return "dav-credential-request-failed";
}

type Credential = { authorization: { deviceSn: string; bearer: string } } | { error: string };

async function credentialOf(
  client: LocalServerClient,
  deviceSn: string,
  isCurrent: () => boolean,
): Promise<Credential> {
  if (!isCurrent() || !snMatches(client.deviceSn, deviceSn)) return { error: "sync-cancelled" };
  try {
    await client.ensureAuth();
    // A share that the user has stopped stays so.
    const share = await client.setDavState(true, { onlyIfNotUserDisabled: true });
    if (!isCurrent()) return { error: "sync-cancelled" };
    if (share?.enabled === false) return { error: "dav-disabled-by-user" };
    const bearer = client.getAuthToken();
    return bearer ? { authorization: { deviceSn, bearer } } : { error: "dav-credential-required" };
  } catch (error) {
    return { error: credentialFailureCode(error) };
  }
}

let isAsking = false;
/** With what the last try came. Each refused one brings the device nearer to locking this computer out. */
let tried: { client: LocalServerClient; token: string | null | undefined } | undefined;

/** Copies the days to the connected device now. */
export async function syncNow(isAutomatic = false): Promise<void> {
  const { snapshot, publish } = usePortableMemoryStore.getState();
  const { result } = useConnectionStore.getState();
  const target = snapshot?.backupTargetSn;
  const owner = account();
  if (isAsking || !target || !result || !owner) return;
  const isCurrent = () =>
    account() === owner &&
    useConnectionStore.getState().result === result &&
    usePortableMemoryStore.getState().snapshot?.backupTargetSn === target;
  isAsking = true;
  try {
    const credential = await credentialOf(result.client, target, isCurrent);
    const answer: unknown =
      "error" in credential
        ? { ok: false, uploadedFiles: 0, error: credential.error }
        : await memory()?.syncNow?.(credential.authorization, isAutomatic);
    if (isCurrent()) publish(answer);
  } catch {
    // The host tells what it knows by itself.
  } finally {
    tried = { client: result.client, token: result.client.getAuthToken() };
    isAsking = false;
  }
}

/** The user takes back that they stopped the device's share. */
export async function allowCopies(): Promise<void> {
  await useConnectionStore.getState().result?.client.setDavState(true);
  await syncNow();
}

let followed: unknown;
/**
 * Of several devices the connected one gets the days, and with the memory off whatever was deleted while it was away.
 * Answers whether it is about to become that.
 */
async function followDevice(): Promise<boolean> {
  const { snapshot } = usePortableMemoryStore.getState();
  const { phase, result } = useConnectionStore.getState();
  const owner = account();
  if (!owner || snapshot?.accountId !== owner || phase !== "connected" || !result) return false;
  if (!snapshot.enabled && !snapshot.deletionsOwed?.includes(result.deviceSn)) return false;
  if (snapshot.backupTargetSn === result.deviceSn) return false;
  // One try for each connection.
  if (followed === result) return true;
  followed = result;
  await usePortableMemoryStore.getState().setBackupTarget(result.deviceSn, owner);
  return false;
}

let ready = "";
let readyConnection: unknown;

/** Begins a copy by itself once for each new account, device or connection. */
async function reconcile(): Promise<void> {
  if (await followDevice()) return;
  const { snapshot } = usePortableMemoryStore.getState();
  const { phase, result } = useConnectionStore.getState();
  const owesDeletions = snapshot?.deletionsOwed?.includes(snapshot.backupTargetSn ?? "") === true;
  const isReady =
    snapshot !== null &&
    ((snapshot.enabled && !snapshot.privacy) || owesDeletions) &&
    snapshot.accountId === account() &&
    phase === "connected" &&
    result?.deviceSn === snapshot.backupTargetSn &&
    activeTransport() !== null;
  if (!isReady) {
    ready = "";
    return;
  }
  const scope = `${snapshot.accountId} ${snapshot.backupTargetSn} ${owesDeletions}`;
  const isOther = scope !== ready || readyConnection !== result;
  if (isAsking || snapshot.syncing) return;
  ready = scope;
  readyConnection = result;
  const last = tried;
  const isRefused = last !== undefined && last.client === result?.client && last.token === last.client.getAuthToken();
  if (isOther || (snapshot.backupCredentialsRequired && !isRefused)) await syncNow(true);
}

/** Keeps the host told of the connected device, for as long as the page lives. */
export function followMemoryDevice(): void {
  if (!memory()?.setTransport) return;
  usePortableMemoryStore.getState().ensureInit();
  let told: string | undefined;
  const push = async () => {
    const transport = activeTransport();
    const text = JSON.stringify(transport);
    if (text !== told) {
      told = text;
      const answer = await memory()?.setTransport?.(transport);
      const isPublic = transport?.mode === "cloud";
      if (answer && !answer.ok && isPublic)
        usePortableMemoryStore.getState().publish({ ok: false, uploadedFiles: 0, error: "cloud-dav-unavailable" });
    }
    await reconcile();
  };
  const quietly = () => void push().catch(() => {});
  useConnectionStore.subscribe(({ result, phase }, before) => {
    if (result !== before.result || phase !== before.phase) quietly();
  });
  usePortableMemoryStore.subscribe(({ snapshot }, before) => {
    if (snapshot !== before.snapshot) void reconcile().catch(() => {});
  });
  quietly();
}
