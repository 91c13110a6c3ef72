import type { Device } from "../device.ts";
import { thingsOf } from "../hardware/things.ts";
import { notesFor } from "../endpoints/sharing.ts";
import { accountsOnDevice } from "../endpoints/account-usage.ts";
import type { ChatSession } from "../chat/state.ts";
import { isRecord } from "#shared/readers.ts";
import type { Step } from "./steps.ts";

type Target = { target_kind?: string; target_id?: string; provider?: string; enabled?: boolean };

/** Whether the chat may use a service, by what the user has chosen for it. */
function isOn({ chosen }: ChatSession, service: string, unless = false): boolean {
  const preferences = chosen.connectors?.connector_preferences;
  const targets =
    isRecord(preferences) && preferences["mode"] !== "inherit" ? preferences["targets"] : chosen.overrides;
  if (!Array.isArray(targets)) return true;
  const known = (targets as Target[]).find(({ target_id, provider }) => (target_id ?? provider) === service);
  return known ? known.enabled === true : unless;
}

type Asked = {
  agentId: string;
  /** None for what an agent does by itself. */
  session: ChatSession | undefined;
  /** Whose accounts count; those of everybody who has the device, if nobody is named. */
  owner?: string;
  tool?: string;
};
type Refused = { at: "signIn" | "device" | "account" | "agent" | "chat"; code: string; next_action: object };

/** What keeps an agent from a service, in the order in which the owner would look. */
export function refusalOf(
  device: Device,
  service: string,
  { agentId, session, owner, tool = "" }: Asked,
): Refused | undefined {
  const accounts = accountsOnDevice(device).filter(
    (one) => one.provider_id === service && (owner === undefined || one.owner === owner),
  );
  const {
    enabled,
    connection_id: given,
    disabled_tools: off,
  } = device.cloud.connectorPolicy?.(device.sn, agentId, service) ?? {};
  const missing = { code: "not_connected", next_action: { type: "connect" } };
  const signedIn = accounts.filter(({ status }) => status === "active");
  const expired = accounts.find(({ status }) => status === "expired");
  if (!signedIn.length && expired)
    return { at: "signIn", code: "expired", next_action: { type: "reauth", connection_id: expired.connection_id } };
  if (!signedIn.length) return { at: "signIn", ...missing };
  // Whoever was given one account never gets another one in its place.
  const own = signedIn.filter(({ connection_id }) => !given || connection_id === given);
  if (!own.length) return { at: "account", code: "ambiguous_account", next_action: { type: "choose_account" } };
  if (!own.some(({ usable }) => usable)) return { at: "device", ...missing };
  const isToolOff = Array.isArray(off) && off.some((name) => typeof name === "string" && tool.endsWith(name));
  if (enabled === false || isToolOff)
    return {
      at: "agent",
      code: "denied_by_agent_policy",
      next_action: { type: "open_agent_settings", tool_name: tool },
    };
  return !session || isOn(session, service)
    ? undefined
    : { at: "chat", code: "denied_by_chat_override", next_action: { type: "enable_chat_override" } };
}

/** What comes of a call that needs an account: the device looks whether there is one, and may be used. */
function callOf(
  device: Device,
  asker: string,
  session: ChatSession,
  { uses, action, result, args = {} }: Extract<Step, { uses: string }>,
): Step {
  const call = { tool: `${uses.replaceAll("-", "_")}_${action}`, args, takes: 500, provider: uses };
  const fails = (code: string, next_action: object): Step => ({
    ...call,
    status: "error",
    result: `The call of ${uses} was refused: ${code}`,
    connectorError: { provider: uses, error: { code, next_action: { provider: uses, ...next_action } } },
  });
  if (uses === "obsidian") {
    // No choice of a chat names it, as it is the device's own.
    const level = notesFor(device, session.view.agent_id);
    if (level === undefined) return fails("not_connected", { type: "connect" });
    if (level === "off") return fails("denied_by_agent_policy", { type: "open_agent_settings" });
    if (!isOn(session, uses, true)) return fails("denied_by_chat_override", { type: "enable_chat_override" });
    return { ...call, result };
  }
  const refused = refusalOf(device, uses, { agentId: session.view.agent_id, session, owner: asker, tool: call.tool });
  return refused ? fails(refused.code, refused.next_action) : { ...call, result };
}

/** A camera is open to the chats that it was given to, and to agents who may look at all. */
function lookOf(device: Device, { chosen, view }: ChatSession, { sees, otherwise }: Extract<Step, { sees: string }>) {
  const things = thingsOf(device);
  const given = (chosen.overrides ?? [])
    .map((one) => one as Target)
    .findLast(({ target_kind, enabled }) => target_kind === "hardware_camera" && enabled === true);
  const camera = things.cameras.get(given?.target_id ?? "");
  const mayLook = (things.access.get(`camera ${view.agent_id}`) ?? "off") !== "off";
  if (!camera?.enabled || !mayLook) return otherwise;
  return [
    { tool: "camera_look", args: { camera: camera.name }, takes: 500, result: sees },
    { say: `${camera.name}: ${sees}` },
  ];
}

/** The steps of an answer as they go on this device, for this user, in this chat. */
export const withAccounts = (device: Device, asker: string, session: ChatSession, steps: readonly Step[]): Step[] =>
  steps.flatMap((step) => {
    if ("sees" in step) return lookOf(device, session, step);
    if (!("uses" in step)) return step;
    const call = callOf(device, asker, session, step);
    const hasFailed = "status" in call && call.status === "error";
    return [call, ...((hasFailed ? step.otherwise : step.works) ?? [])];
  });
