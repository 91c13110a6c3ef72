import { snMatches } from "#shared/device-serial.ts";
import { either, filledText, finite, flag, list, optional, or, record, text, within } from "#shared/readers.ts";
import { getCustomConnection } from "#src/services/connectors/custom/cloud.ts";
import {
  CATALOGUE_AWAY,
  type DeviceCatalogue,
  projectCustomMCPCatalog,
  projectCustomMCPSave,
  readDeviceCatalogue,
} from "#src/services/connectors/custom/device-catalogue.ts";
import type { CustomConnectionFormState } from "#src/services/connectors/custom/form.ts";
import {
  changeBodyOf,
  type CustomConnectionPayload,
  customConnectionRequiresInsecureConfirmation,
  isPlainHttp,
  isStoredAs,
  requestBodyOf,
  withChanges,
} from "#src/services/connectors/custom/payload.ts";
import {
  type CustomConnection,
  readCustomConnection,
  type ToolDefinition,
} from "#src/services/connectors/custom/records.ts";
import { captureDeviceSessionScope, httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../../connection/index.ts";

const READ_MS = 8000;
const LONG_MS = 65_000;
const TEST_MS = 30_000;
const COOL_DOWN_MS = 30_000;

const CATALOGUE = "custom_mcp_device_catalog_v1";
const MANAGES = "custom_connector_local_management_v1";
const DIAGNOSES = "custom_connector_device_url_diagnostic_v1";

/** Why a device can't take or try a connection. */
export type PreflightCode = "unavailable" | "wrong_device" | "invalid_target" | "unsupported_auth" | "unreachable";
export class CustomConnectionPreflightError extends Error {
  override readonly name = "CustomConnectionPreflightError";
  readonly code: PreflightCode;
  constructor(code: PreflightCode) {
    super(code);
    this.code = code;
  }
}
/** Another device, account or sign-in: what comes now belongs to nobody here. */
export class CustomMCPDeviceScopeChangedError extends Error {}

export type DeviceScope = {
  client: LocalServerClient;
  deviceSn: string;
  check: () => void;
  /** The connection was made anew, which cuts off every question: a missing answer says nothing of the device. */
  isCut: () => boolean;
};

export function captureCustomMCPDevice(): DeviceScope | undefined {
  const { result } = useConnectionStore.getState();
  const account = tokenStorage.getUserSub();
  if (!result?.deviceSn || !account) return undefined;
  // Another way to the same device changes nothing, nor does a moment without any.
  const isInUse = () => {
    const { result: now, targetSn } = useConnectionStore.getState();
    return snMatches(now?.deviceSn ?? targetSn, result.deviceSn);
  };
  const { isOver } = standingNow(() => isInUse() && tokenStorage.getUserSub() === account);
  const check = () => {
    if (isOver()) throw new CustomMCPDeviceScopeChangedError();
  };
  const session = captureDeviceSessionScope();
  const isCut = () => session?.isCurrent() === false;
  return { client: result.client, deviceSn: result.deviceSn, check, isCut };
}

function requireScope(): DeviceScope {
  const scope = captureCustomMCPDevice();
  if (!scope) throw new CustomConnectionPreflightError("unavailable");
  return scope;
}

async function requireAbility({ client, check }: DeviceScope, ability: string): Promise<void> {
  const read = client.getCustomConnectorRuntimeCapabilities({ timeoutMs: READ_MS });
  const answer = await read.catch(() => undefined);
  check();
  const abilities: readonly string[] = answer?.capabilities ?? [];
  if (!abilities.includes(ability)) throw new CustomConnectionPreflightError("unavailable");
}

/** How the newest question about its MCP servers ended at a device. One that didn't answer isn't asked for a while. */
const asked = new WeakMap<LocalServerClient, { failedAt?: number }>();
const isSilent = (client: LocalServerClient): boolean =>
  performance.now() - (asked.get(client)?.failedAt ?? -Infinity) < COOL_DOWN_MS;

type CatalogueWish = {
  /** The device looks at its servers anew. */
  refresh?: boolean;
  /** It also has to hear that there is none any more. */
  tellsOfNone?: boolean;
};

/** Whether the connected device has heard of the user's servers since it came, or has just refused to. */
export function hasHeardOfServers(): boolean {
  const client = captureCustomMCPDevice()?.client;
  if (!client || !asked.has(client)) return false;
  return asked.get(client)?.failedAt === undefined || isSilent(client);
}

/** The rows with what the device says about its servers. Without the device they stand there, but don't work. */
export async function loadCustomMCPDeviceCatalog(
  rows: readonly CustomConnection[],
  { refresh = false, tellsOfNone = false }: CatalogueWish = {},
): Promise<CustomConnection[]> {
  const without = () => projectCustomMCPCatalog(rows, undefined);
  const ids = rows
    .filter(
      ({ kind, status, configuration_status: configured }) =>
        kind === "custom_mcp" && (configured ?? status) === "active",
    )
    .map(({ id }) => id);
  const scope = ids.length || tellsOfNone ? captureCustomMCPDevice() : undefined;
  if (!scope) return without();
  const { client, check, isCut } = scope;
  if (!refresh && !tellsOfNone && isSilent(client)) return without();
  const attempt: { failedAt?: number } = {};
  asked.set(client, attempt);
  const until = performance.now() + READ_MS;
  let catalogue: DeviceCatalogue | undefined;
  try {
    await requireAbility(scope, CATALOGUE);
    // The list of all connections waits for it.
    const timeoutMs = refresh ? LONG_MS : Math.max(1, until - performance.now());
    catalogue = readDeviceCatalogue(await client.getCustomMCPCatalog(ids, { refresh, timeoutMs }));
  } catch (error) {
    if (error instanceof CustomMCPDeviceScopeChangedError) throw error;
    if (isCut()) throw new CustomMCPDeviceScopeChangedError();
    // One that refuses is asked again at once: the right to ask may come back with the next token.
    if (![401, 403].includes(httpStatusOf(error) ?? 0)) attempt.failedAt = performance.now();
  }
  check();
  return projectCustomMCPCatalog(rows, catalogue, CATALOGUE_AWAY);
}

/** Where it runs: always on the device that is connected. An API that belongs to another one stays there. */
function routed(payload: CustomConnectionPayload, deviceSn: string): CustomConnectionPayload {
  const bound = payload.execution_device_sn?.trim();
  if (payload.kind === "custom_api" && bound && bound !== deviceSn)
    throw new CustomConnectionPreflightError("wrong_device");
  return withChanges(payload, { execution_location: "device", execution_device_sn: deviceSn });
}

export function assertCustomConnectionBoundDevice(
  { kind, execution_location: place, execution_device_sn: sn = "" }: CustomConnection,
  deviceSn: string | undefined,
): void {
  if (place !== "device") return;
  const isHere = kind === "custom_mcp" ? !!deviceSn : !!sn.trim() && sn.trim() === deviceSn;
  if (!isHere) throw new CustomConnectionPreflightError("wrong_device");
}

/** What the cloud has stored for another place would never run here. */
export function assertCustomConnectionExecutionBinding(
  { execution_location: place = "cloud", execution_device_sn: sn = "" }: CustomConnection,
  wanted: CustomConnectionPayload,
): void {
  const { execution_location: wantedPlace = "cloud", execution_device_sn: wantedSn = "" } = wanted;
  if (place === wantedPlace && sn.trim() === wantedSn.trim()) return;
  throw new CustomConnectionPreflightError(wantedPlace === "device" ? "wrong_device" : "invalid_target");
}

const DEVICE_AUTH = ["none", "basic", "bearer", "header"];
function requireRunnable(payload: CustomConnectionPayload): void {
  if (customConnectionRequiresInsecureConfirmation(payload)) throw new CustomConnectionPreflightError("invalid_target");
  if (!DEVICE_AUTH.includes(payload.auth_kind)) throw new CustomConnectionPreflightError("unsupported_auth");
}

const word = either(text(), finite);
const probe = record({
  /** Absent when it works. What can't be read isn't that. */
  code: (value) => `${word(value ?? "ok") ?? "unreachable"}`.toLowerCase(),
  tool_defs: or(
    (value) => readCustomConnection({ id: "-", kind: "custom_mcp", name: "-", tool_defs: value })?.tool_defs,
    [],
  ),
});

/** Lets the device try a connection. Answers what it found, and the form in which the connection belongs to it. */
export async function preflightCustomConnectionCreation(
  payload: CustomConnectionPayload,
  { reuseSavedDeviceCredentials = false }: { reuseSavedDeviceCredentials?: boolean } = {},
): Promise<{ payload: CustomConnectionPayload; tools: ToolDefinition[] }> {
  const scope = requireScope();
  const own = routed(payload, scope.deviceSn);
  requireRunnable(own);
  await requireAbility(scope, MANAGES);
  if (reuseSavedDeviceCredentials) return { payload: own, tools: [] };
  const answer = await scope.client
    .preflightCustomConnector(requestBodyOf(own), { timeoutMs: TEST_MS })
    .catch(() => undefined);
  scope.check();
  const lost = scope.isCut() ? "unavailable" : "unreachable";
  const { code, tool_defs: tools } = probe(answer) ?? { code: lost, tool_defs: [] };
  if (!["0", "ok", "success"].includes(code)) {
    throw new CustomConnectionPreflightError(
      code === "invalid_target" || code === "unavailable" ? code : "unreachable",
    );
  }
  return { payload: own, tools };
}

const diagnosis = record({
  valid: or(flag, false),
  reachable: or(flag, false),
  status_code: optional(within(100, 599)),
  url: or(text(), ""),
  message: optional(text(4096)),
  hints: or(list(filledText(512), 16), []),
});
/** What the device says about an address. */
export type UrlDiagnosis = NonNullable<ReturnType<typeof diagnosis>>;

type Address = Pick<CustomConnectionFormState, "kind" | "url" | "base_url" | "endpoint_path">;

/** Lets the device try an address. The user has agreed to it before, if it isn't encrypted. */
export async function diagnoseCustomConnectionURL(form: Address): Promise<UrlDiagnosis> {
  const { kind, url, base_url, endpoint_path } = form;
  const scope = requireScope();
  await requireAbility(scope, DIAGNOSES);
  const isMcp = kind === "custom_mcp";
  const address = (isMcp ? url : base_url).trim();
  const asked = {
    ...(isMcp ? { kind, url: address } : { kind, base_url: address, endpoint_path: endpoint_path.trim() }),
    ...(isPlainHttp(address) && { insecure_transport_confirmed: true }),
  };
  const read = diagnosis(await scope.client.diagnoseCustomConnectorURL(asked, { timeoutMs: TEST_MS }));
  scope.check();
  if (!read) throw new CustomConnectionPreflightError("unavailable");
  return read;
}

type SaveTarget = { creationKey: string } | { connectionId: string; expectedRevision: string | undefined };

/** MCP servers live on the device, with their credentials. */
export async function saveDeviceMCPConfiguration(
  payload: CustomConnectionPayload,
  target: SaveTarget,
): Promise<CustomConnection> {
  const scope = requireScope();
  const own = routed(payload, scope.deviceSn);
  requireRunnable(own);
  await requireAbility(scope, CATALOGUE);
  const isUpdate = "connectionId" in target;
  if (isUpdate && !target.expectedRevision) throw new CustomConnectionPreflightError("unavailable");
  const keepsSecret = isUpdate && own.auth_kind !== "none" && !own["secret"] && !own["auth_headers"];
  const request = {
    ...(isUpdate
      ? { id: target.connectionId, expected_revision: target.expectedRevision }
      : { creation_key: target.creationKey }),
    reuse_saved_credentials: keepsSecret,
    connection: isUpdate ? changeBodyOf(own) : requestBodyOf(own),
  };
  const saved = projectCustomMCPSave(await scope.client.saveCustomMCPConfiguration(request, { timeoutMs: LONG_MS }));
  scope.check();
  if (!saved) throw new CustomConnectionPreflightError("unavailable");
  asked.delete(scope.client);
  return saved;
}

type Changing = { revision: string | undefined; unheard?: CustomConnectionPayload };
/** From which revision each server is changed, and the change that nothing was heard of. */
const changing = new WeakMap<CustomConnection, Changing>();

/** Changes a server, unless somebody else has meanwhile. The user's own change counts without its answer, too. */
export async function changeDeviceMCPConfiguration(
  server: CustomConnection,
  payload: CustomConnectionPayload,
): Promise<CustomConnection> {
  const known: Changing = changing.get(server) ?? { revision: server.sync_revision };
  changing.set(server, known);
  const arrived = async () => {
    const { revision, unheard } = known;
    const now = unheard && (await getCustomConnection(server.id));
    if (!now || now.sync_revision === revision || !isStoredAs(now, unheard)) return undefined;
    known.revision = now.sync_revision;
    delete known.unheard;
    return now;
  };
  await arrived();
  const target = { connectionId: server.id, expectedRevision: known.revision };
  return settled(
    () => saveDeviceMCPConfiguration(payload, target),
    () => {
      known.unheard = payload;
      return arrived();
    },
  );
}
