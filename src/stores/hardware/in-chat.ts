import { listAppleHealthSources } from "#src/services/hardware/apple-health.ts";
import {
  grantTargetForHardwareConnector,
  listHardwareConnectorCatalog,
  visibleHardwareConnectorDefinitions,
} from "#src/services/hardware/catalogue.ts";
import { type ThingInTheWay, thingInTheWayOf } from "#src/services/hardware/in-the-way.ts";
import { switchCamera, switchPrinter } from "#src/services/hardware/switches.ts";
import type { ChatConnectorOverride, LocalServerClient } from "#src/services/local-server/index.ts";
import { changeSwitches } from "../chat/connectors/switches.ts";

type Grant = Extract<ChatConnectorOverride, { target_id: string }>;
type Kind = "camera" | "printer3d" | "pc_node" | "server" | "health";

/** Something at home, and whether one chat may use it. */
export type ThingInChat = {
  kind: Kind;
  /** Undefined for what the device no longer has by name. */
  name: string | undefined;
  /** It was given to the chat, whether the agent can use it now or not. */
  isGiven: boolean;
  inTheWay: ThingInTheWay | undefined;
  /** What the device keeps once it is switched. */
  grant: Grant;
};

const KINDS: Readonly<Record<string, Kind>> = {
  hardware_camera: "camera",
  hardware_printer3d: "printer3d",
  hardware_pc_node: "pc_node",
  hardware_protocol: "server",
  hardware_apple_health: "health",
};
const isHardware = (one: ChatConnectorOverride): one is Grant =>
  "target_id" in one && Object.hasOwn(KINDS, one.target_kind);

const noneOf = (): [] => [];

/** What a chat may use at home. Cameras, printers and health data are shut until they are given to it. */
export async function thingsInChat(client: LocalServerClient, agentId: string, chatId: string): Promise<ThingInChat[]> {
  const levelOf = async (kind: "cameras" | "printers") => (await client.getHardwareAgentAccess(kind, agentId)).level;
  const { overrides } = await client.getChatSessionConnectorSwitches(agentId, chatId);
  const given = new Map(overrides.filter(isHardware).map((one) => [one.provider, one]));
  const [catalogue, cameras, printers, servers, health, toCameras, toPrinters] = await Promise.all([
    listHardwareConnectorCatalog(client).then(visibleHardwareConnectorDefinitions),
    client.listHardwareCameras(),
    client.listHardwarePrinter3D(),
    client.listProtocolConnections().catch(noneOf),
    listAppleHealthSources(client).catch(noneOf),
    levelOf("cameras"),
    levelOf("printers"),
  ]);
  const rows = new Map<string, ThingInChat>();
  const add = (kind: "camera" | "printer3d", id: string, name: string, isOn: boolean, level: string) => {
    const definition = catalogue.find((one) => one.resource_kind === kind);
    if (!definition) return;
    const target = grantTargetForHardwareConnector(definition, id);
    const known = given.get(target.provider);
    const isGiven = known?.enabled ?? false;
    const own = { ...target, access_level: "read", enabled: true } as Grant;
    const inTheWay = thingInTheWayOf({ isOn, mayAgent: level !== "off", isOnInChat: isGiven });
    rows.set(target.provider, { kind, name, isGiven, inTheWay, grant: known ?? own });
  };
  for (const { camera_id: id, name, enabled } of cameras) add("camera", id, name, enabled, toCameras);
  for (const { printer_id: id, name, enabled } of printers) add("printer3d", id, name, enabled, toPrinters);
  for (const { source_id: id, display_name: name } of health) {
    const provider = `hardware_apple_health:${id}`;
    const own = { provider, target_kind: "hardware_apple_health", target_id: id, access_level: "read" } as const;
    const grant = given.get(provider) ?? { ...own, enabled: true };
    const isGiven = given.get(provider)?.enabled ?? false;
    rows.set(provider, { kind: "health", name, isGiven, inTheWay: isGiven ? undefined : "chat", grant });
  }
  for (const [provider, grant] of given) {
    if (rows.has(provider) || !grant.enabled) continue;
    const name = servers.find(({ connection_id: id }) => id === grant.target_id)?.display_name;
    rows.set(provider, { kind: KINDS[grant.target_kind] ?? "server", name, isGiven: true, inTheWay: undefined, grant });
  }
  return [...rows.values()];
}

/** Sets the switch that is in the way of a thing, and no other. The chat's own has its place beside it. */
export async function letThingBeUsed(
  client: LocalServerClient,
  agentId: string,
  { kind, inTheWay, grant }: ThingInChat,
): Promise<void> {
  const isCamera = kind === "camera";
  if (inTheWay === "agent") await client.setHardwareAgentAccess(isCamera ? "cameras" : "printers", agentId, "read");
  else if (inTheWay === "thing") await (isCamera ? switchCamera : switchPrinter)(client, grant.target_id, true);
}

/** Opens something at home to a chat, or takes it back. */
export const switchThingInChat = (
  client: LocalServerClient,
  agentId: string,
  conversationId: string,
  { grant }: ThingInChat,
  enabled: boolean,
): Promise<unknown> =>
  changeSwitches(client, { agentId, conversationId }, (known) => [
    ...known.filter(({ provider }) => provider !== grant.provider),
    { ...grant, enabled },
  ]);
