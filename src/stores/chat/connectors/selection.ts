import { BoundedMap } from "#shared/bounded-map.ts";
import {
  type ChatConnectorOverride,
  type ConversationConnectorPreferences,
  httpStatusOf,
  type LocalServerClient,
} from "#src/services/local-server/index.ts";
import { CONNECTOR_KINDS, type ConnectorKind } from "#src/services/connectors/policies/rows.ts";
import { changeSwitches } from "./switches.ts";

/** What may be used in a chat, the whole of it: what isn't listed is off. */
export type Choice = readonly ChatConnectorOverride[];
export type SelectionTarget = ConversationConnectorPreferences["targets"][number];

/** So many connectors a device keeps for a conversation. */
export const MOST_TARGETS = 64;

const isSoftware = (kind: string): kind is ConnectorKind => (CONNECTOR_KINDS as readonly string[]).includes(kind);

/** Undefined for hardware, whose switches the device keeps elsewhere. */
export function selectionTargetOf(one: ChatConnectorOverride): SelectionTarget | undefined {
  const { enabled } = one;
  if (!("target_id" in one)) return { target_kind: "app", target_id: one.provider, enabled };
  const { target_kind, target_id } = one;
  return isSoftware(target_kind) ? { target_kind, target_id, enabled } : undefined;
}

/** Whether the model may call anything of it: without a single tool it is as good as off. */
const isOn = ({ enabled, requested_tools }: SelectionTarget): boolean =>
  enabled && (requested_tools === undefined || requested_tools.length > 0);

export const overrideOf = (target: SelectionTarget): ChatConnectorOverride => {
  const { target_kind, target_id } = target;
  const enabled = isOn(target);
  return target_kind === "app"
    ? { provider: target_id, enabled }
    : { provider: `${target_kind}:${target_id}`, target_kind, target_id, enabled };
};

const isSameTarget = (one: SelectionTarget, other: SelectionTarget) =>
  one.target_kind === other.target_kind && one.target_id === other.target_id;

/** A switch changes nothing but itself: the account and the tools to which the device keeps a service limited stay. */
function switched(wanted: SelectionTarget, known: readonly SelectionTarget[]): SelectionTarget {
  const before = known.find((one) => isSameTarget(one, wanted));
  if (!before || isOn(before) === wanted.enabled) return before ?? wanted;
  const { requested_tools: tools, ...others } = before;
  return { ...others, ...(tools?.length && { requested_tools: tools }), enabled: wanted.enabled };
}

/** What is on comes first: what finds no room any more is off, too. */
function preferencesOf(choice: Choice, known: readonly SelectionTarget[]): ConversationConnectorPreferences {
  const wanted = choice.map(selectionTargetOf).filter((target) => target !== undefined);
  const targets = wanted.map((target) => switched(target, known));
  const byState = [...targets.filter(({ enabled }) => enabled), ...targets.filter(({ enabled }) => !enabled)];
  return { mode: "selected", targets: byState.slice(0, MOST_TARGETS) };
}

const KEEPS_SELECTIONS = "chat.connector_selection.v1";
const abilities = new WeakMap<object, boolean>();

export type SelectionClient = Pick<
  LocalServerClient,
  | "getChatConnectorCapabilities"
  | "getConversationSettings"
  | "replaceConversationConnectorPreferences"
  | "getChatSessionConnectorOverrides"
  | "getChatSessionConnectorSwitches"
  | "patchChatSessionConnectorOverrides"
>;

/** Older devices only have switches for each conversation. */
async function keepsSelections(client: SelectionClient): Promise<boolean> {
  const known = abilities.get(client);
  if (known !== undefined) return known;
  const keeps = (await client.getChatConnectorCapabilities())?.includes(KEEPS_SELECTIONS) ?? false;
  abilities.set(client, keeps);
  return keeps;
}

type Settings = Awaited<ReturnType<SelectionClient["getConversationSettings"]>>;

/**
 * A conversation's settings as the device told them last. It refuses a change that builds on older ones, so what doesn't
 * hold any more costs only another look.
 */
const told = new BoundedMap<string, Settings>(200);

async function readSettings(client: SelectionClient, agentId: string, conversationId: string): Promise<Settings> {
  const settings = await client.getConversationSettings(agentId, conversationId);
  told.set(conversationId, settings);
  return settings;
}

/** The one account of a service to which a chat is bound. */
export const accountOfChat = (conversationId: string, service: string): string | undefined =>
  told
    .get(conversationId)
    ?.connector_preferences.targets.find((one) => one.target_kind === "app" && one.target_id === service && isOn(one))
    ?.connection_id;

const isOfSoftware = (one: ChatConnectorOverride) => selectionTargetOf(one) !== undefined;

/** What the device keeps for a conversation. Undefined where nobody has chosen yet: then the agent may use everything. */
export async function keptChoice(
  client: SelectionClient,
  agentId: string,
  conversationId: string,
): Promise<Choice | undefined> {
  if (!(await keepsSelections(client))) {
    const switches = await client
      .getChatSessionConnectorOverrides(agentId, conversationId)
      .catch((error: unknown): Choice => {
        if (httpStatusOf(error) === 404) return [];
        throw error;
      });
    const choice = switches.filter(isOfSoftware);
    return choice.length > 0 ? choice : undefined;
  }
  const { connector_preferences: preferences } = await readSettings(client, agentId, conversationId);
  return preferences.mode === "inherit" ? undefined : preferences.targets.map(overrideOf);
}

async function replacePreferences(
  client: SelectionClient,
  agentId: string,
  conversationId: string,
  change: (known: readonly SelectionTarget[]) => ConversationConnectorPreferences,
): Promise<void> {
  const write = async (known?: Settings) => {
    const before = known ?? (await readSettings(client, agentId, conversationId));
    const next = change(before.connector_preferences.targets);
    const { config_revision: revision } = before;
    told.set(
      conversationId,
      await client.replaceConversationConnectorPreferences(agentId, conversationId, revision, next),
    );
  };
  const again = (error: unknown) => {
    // Another window has changed the chat's settings meanwhile.
    if (httpStatusOf(error) === 409) return write();
    throw error;
  };
  await write(told.get(conversationId)).catch(again).catch(again);
}

/** From now on the agent may use everything there, as if nobody had chosen. */
export async function takeConnectorChoiceBack(
  client: SelectionClient,
  agentId: string,
  conversationId: string,
): Promise<undefined> {
  if (await keepsSelections(client))
    await replacePreferences(client, agentId, conversationId, () => ({ mode: "inherit", targets: [] }));
  else await changeSwitches(client, { agentId, conversationId }, (known) => known.filter((one) => !isOfSoftware(one)));
}

/** Stores the choice on the device, where it holds for every message from now on. Answers what there was room for. */
export async function giveConnectorChoice(
  client: SelectionClient,
  agentId: string,
  conversationId: string,
  choice: Choice,
): Promise<Choice> {
  if (!(await keepsSelections(client))) {
    await changeSwitches(client, { agentId, conversationId }, (known) => [
      ...known.filter((one) => !isOfSoftware(one)),
      ...choice.filter(isOfSoftware),
    ]);
    return choice;
  }
  let kept: readonly SelectionTarget[] = [];
  await replacePreferences(client, agentId, conversationId, (known) => {
    const preferences = preferencesOf(choice, known);
    kept = preferences.targets;
    return preferences;
  });
  const isKept = new Set(kept.map(overrideOf).map(({ provider }) => provider));
  return choice.filter((one) => !isOfSoftware(one) || isKept.has(one.provider));
}
