import type { LocalServerClient, ProtocolConnection } from "#src/services/local-server/index.ts";
import {
  type HardwareConnectorDefinition,
  listHardwareConnectorCatalog,
  type HardwareConnectorCatalog,
} from "./catalogue.ts";
import { madeOnce } from "../local-server/settled.ts";

const MOST_ADAPTERS = 16;
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;

/** A way in which the device can sign in to a server. */
export type ProtocolAdapterDescriptor = {
  adapter_id: string;
  enabled: boolean;
  contract_version: 1;
  display_name: string;
  transport_security: string;
  endpoint_scheme: string;
  default_port: number;
  endpoint_path_required: boolean;
  private_network_only: boolean;
  auth_methods: unknown[];
  capabilities: string[];
  review_state: "verified" | "disabled";
  default_access_level: string;
};

export type ProtocolConnectionInput = {
  display_name: string;
  adapter_id: string;
  endpoint: string;
  remote_root: string;
  username: string;
  secret: string;
  requested_access: "read" | "write";
};

type InputFault =
  | `PROTOCOL_${"ENDPOINT" | "DISPLAY_NAME" | "ROOT" | "USERNAME" | "SECRET" | "ACCESS" | "CONNECTION_ID"}_INVALID`
  | "PROTOCOL_ADAPTER_DISABLED";

export class ProtocolConnectionInputError extends Error {
  override readonly name = "ProtocolConnectionInputError";
  readonly code: InputFault;
  constructor(code: InputFault) {
    super(code);
    this.code = code;
  }
}

export function protocolAdapterDescriptorFromDefinition(
  definition: HardwareConnectorDefinition,
): ProtocolAdapterDescriptor | undefined {
  const { adapter_id, display_name, endpoint_scheme, default_port, transport_security, capabilities } = definition;
  const isProtocol = definition.resource_kind === "protocol_endpoint" && definition.setup_kind === "protocol_settings";
  const isWhole = adapter_id && display_name && endpoint_scheme && default_port;
  if (definition.contract_version !== 1 || !isProtocol || !isWhole || transport_security === "not_applicable")
    return undefined;
  const { enabled, endpoint_path_required, private_network_only, auth_methods, review_state } = definition;
  return {
    adapter_id,
    enabled,
    contract_version: 1,
    display_name,
    transport_security,
    endpoint_scheme,
    default_port,
    endpoint_path_required,
    private_network_only,
    auth_methods,
    review_state,
    capabilities: capabilities.map(({ capability_id }) => capability_id),
    default_access_level: definition.authorization.access_level,
  };
}

export const protocolAdaptersOf = ({ connectors }: HardwareConnectorCatalog): ProtocolAdapterDescriptor[] =>
  connectors
    .flatMap((definition) => protocolAdapterDescriptorFromDefinition(definition) ?? [])
    .filter(({ enabled, review_state }) => enabled && review_state === "verified")
    .slice(0, MOST_ADAPTERS);

export const listProtocolAdapters = async (client: Pick<LocalServerClient, "getHardwareCatalogue">) =>
  protocolAdaptersOf(await listHardwareConnectorCatalog(client));

const refuse = (code: InputFault): never => {
  throw new ProtocolConnectionInputError(code);
};
type Scheme = Pick<ProtocolAdapterDescriptor, "endpoint_scheme" | "default_port">;

/** Other schemes than the web's keep their host as it was written; read as a web address it is checked as well. */
function addressOf(endpoint: string, { endpoint_scheme }: Scheme): { host: string; port: string } {
  const scheme = endpoint_scheme.toLowerCase();
  const [, found = "", rest = ""] = /^([a-z][a-z0-9+.-]*):\/\/(.*)$/i.exec(endpoint) ?? [];
  // A port that a web address leaves out is written here: port 81 stands for none.
  const url = URL.parse(`http://${rest}`);
  if (found.toLowerCase() !== scheme || !url?.hostname || url.username || url.password || rest.includes("@"))
    return refuse("PROTOCOL_ENDPOINT_INVALID");
  const [, port = ""] = /^(?:\[[^\]]*\]|[^:/?#]*):(\d+)/.exec(rest) ?? [];
  return { host: url.hostname.replace(/^\[|\]$/g, ""), port };
}

/** Host and port as a form shows them. */
export function protocolEndpointHostPort(endpoint: string, descriptor: Scheme): { host: string; port: string } {
  const { host, port } = addressOf(endpoint.trim(), descriptor);
  return { host, port: port || String(descriptor.default_port) };
}

export function protocolEndpointFromHostPort(host: string, port: string, descriptor: Scheme): string {
  const [typed, number] = [host.trim(), port.trim()];
  const isHost = typed !== "" && !CONTROL.test(typed) && !/[\s/?#@]/.test(typed);
  const isPort = /^\d+$/.test(number) && Number(number) >= 1 && Number(number) <= 65_535;
  const bare = /^\[.*\]$/.test(typed) ? typed.slice(1, -1) : typed;
  if (!isHost || !isPort || !bare || /[[\]]/.test(bare)) return refuse("PROTOCOL_ENDPOINT_INVALID");
  const bracketed = (name: string) => (name.includes(":") ? `[${name}]` : name);
  const scheme = descriptor.endpoint_scheme;
  const read = addressOf(`${scheme}://${bracketed(bare)}:${number}`, descriptor);
  return `${scheme}://${bracketed(read.host)}:${number}`;
}

const isLine = (text: string, most: number) => text !== "" && text.length <= most && !CONTROL.test(text);

export function validateProtocolConnectionInputInternal(
  input: ProtocolConnectionInput,
  descriptor: ProtocolAdapterDescriptor,
  allowStoredSecret: boolean,
): ProtocolConnectionInput {
  const { adapter_id, secret, requested_access } = input;
  const [display_name, endpoint, remote_root, username] = [
    input.display_name.trim(),
    input.endpoint.trim(),
    input.remote_root.trim(),
    input.username.trim(),
  ];
  const can = (...words: string[]) => words.some((word) => descriptor.capabilities.includes(word));
  if (adapter_id !== descriptor.adapter_id || !descriptor.enabled || descriptor.review_state !== "verified")
    refuse("PROTOCOL_ADAPTER_DISABLED");
  if (!isLine(display_name, 128)) refuse("PROTOCOL_DISPLAY_NAME_INVALID");
  if (!isLine(endpoint, 512)) refuse("PROTOCOL_ENDPOINT_INVALID");
  addressOf(endpoint, descriptor);
  const climbs = !can("shell") && remote_root.split(/[/\\]/).includes("..");
  const isBare = descriptor.endpoint_path_required && /^[/\\]*$/.test(remote_root);
  if (!isLine(remote_root, 512) || climbs || isBare) refuse("PROTOCOL_ROOT_INVALID");
  if (!isLine(username, 256)) refuse("PROTOCOL_USERNAME_INVALID");
  if ((secret === "" && !allowStoredSecret) || secret.length > 4096 || CONTROL.test(secret))
    refuse("PROTOCOL_SECRET_INVALID");
  const isAccess = requested_access === "read" || (requested_access === "write" && can("files_write", "shell"));
  if (!isAccess) refuse("PROTOCOL_ACCESS_INVALID");
  return { display_name, adapter_id, endpoint, remote_root, username, secret, requested_access };
}

export const validateProtocolConnectionInput = (
  input: ProtocolConnectionInput,
  descriptor: ProtocolAdapterDescriptor,
): ProtocolConnectionInput => validateProtocolConnectionInputInternal(input, descriptor, false);

async function adapterOf(client: LocalServerClient, id: string): Promise<ProtocolAdapterDescriptor> {
  const adapters = await listProtocolAdapters(client);
  return adapters.find(({ adapter_id }) => adapter_id === id) ?? refuse("PROTOCOL_ADAPTER_DISABLED");
}

export async function createProtocolConnection(
  client: LocalServerClient,
  input: ProtocolConnectionInput,
): Promise<ProtocolConnection> {
  const checked = validateProtocolConnectionInput(input, await adapterOf(client, input.adapter_id));
  return madeOnce(() => client.createProtocolConnection(checked), client.listProtocolConnections, {
    idOf: ({ connection_id }) => connection_id,
    isIt: ({ display_name }) => display_name === checked.display_name,
  });
}

/** An empty secret leaves the one that the device keeps. */
export async function updateProtocolConnection(
  client: LocalServerClient,
  connectionId: string,
  input: ProtocolConnectionInput,
): Promise<ProtocolConnection> {
  if (connectionId === "" || connectionId.length > 128) refuse("PROTOCOL_CONNECTION_ID_INVALID");
  const checked = validateProtocolConnectionInputInternal(input, await adapterOf(client, input.adapter_id), true);
  const updated = await client.updateProtocolConnection(connectionId, checked);
  if (updated.connection_id !== connectionId) throw new Error("PROTOCOL_CONNECTION_RESPONSE_INVALID");
  return updated;
}
