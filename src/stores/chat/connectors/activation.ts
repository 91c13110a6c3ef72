import { BoundedMap } from "#shared/bounded-map.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { t } from "#src/i18n/connections.ts";
import {
  type ConnectorAccount,
  type ConnectorAuthorizationIntent,
  type ConnectorProvider,
} from "#src/services/connectors/index.ts";
import {
  type ChatTarget,
  ConnectorRuntimeNotReadyError,
  verifyConnectorReadyForChat,
} from "#src/services/connectors/readiness.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import { lastingAction } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "../../connection/index.ts";
import { connectAccount, type ConnectOptions } from "../../connectors/connecting.ts";
import { currentConnectorIdentityKey } from "../../connectors/identity.ts";
import { loadAccountUsage } from "../../connectors/sources.ts";
import { allowAccountOnDevice } from "../../connectors/usage.ts";
import { changingChoice, chooseConnectors, refreshConnectorChoice } from "./choice.ts";
import { oweChoice } from "./owed-choices.ts";
import { type Choice, overrideOf } from "./selection.ts";

/** The chat that asked for a connector, whose it is, and on which device. */
export type ConnectorChatActivation = { agentId: string; sessionId: string; deviceSn: string; ownerId: string };

export function chatActivationOf(agentId: string, sessionId: string | null): ConnectorChatActivation | undefined {
  const deviceSn = canonicalSn(useConnectionStore.getState().targetSn ?? "");
  const ownerId = tokenStorage.getUserSub();
  return agentId && sessionId && deviceSn && ownerId ? { agentId, sessionId, deviceSn, ownerId } : undefined;
}

const connectedFor = new BoundedMap<string, Choice>(64);
/** What was connected for a chat before anybody had chosen anything there. */
export const connectedSince = (sessionId: string): Choice => connectedFor.get(sessionId) ?? [];

type Activation = {
  created: ChatTarget;
  agentId: string;
  sessionId: string;
  /** What the user has switched off in that chat stays off. */
  preserveClosed?: boolean;
};

/**
 * Switches a connector on in one chat, whether that is on show or not. False when the user has it off there, or the device
 * can't use it yet: then the user hears so and may try again.
 */
export async function activateConnectorForChat(activation: Activation, name: string): Promise<boolean> {
  const { sessionId, created } = activation;
  try {
    return await changingChoice(sessionId, () => activate(activation));
  } catch (error) {
    if (!(error instanceof ConnectorRuntimeNotReadyError)) throw error;
    console.warn("[connectors] the device has no tools of a new connector:", error.message);
    const { isOver } = standingNow();
    const again = () => void (isOver() || activateConnectorForChat(activation, name).catch(() => {}));
    tellWaiting("warning", () => t("connections:notReady", { service: name }), {
      id: `connector-not-ready ${created.kind} ${created.id}`,
      action: lastingAction(() => t("common:retry"), again),
    });
    return false;
  }
}

async function activate({ created, agentId, sessionId, preserveClosed }: Activation): Promise<boolean> {
  const wanted = overrideOf({ target_kind: created.kind, target_id: created.id, enabled: true });
  const choice: Choice | undefined = await refreshConnectorChoice(agentId, sessionId);
  const known = choice?.find(({ provider }) => provider === wanted.provider);
  if (known?.enabled) return true;
  if (known && preserveClosed) return false;
  const client = getCurrentLocalServerClient();
  if (client) await verifyConnectorReadyForChat(client, created, agentId, sessionId);
  if (!choice) {
    // Nobody has chosen yet, so everything is on. It stays so when the next message says what that is.
    connectedFor.set(sessionId, [...connectedSince(sessionId), wanted]);
    return true;
  }
  const next = [...choice.filter(({ provider }) => provider !== wanted.provider), wanted];
  await chooseConnectors(agentId, sessionId, next).catch((error: unknown) => {
    console.warn("[connectors] a chat gets its new connector with the next message:", error);
    oweChoice(sessionId, next);
  });
  return true;
}

export async function activateConfirmedChatConnector(
  identityKey: string,
  { agentId, sessionId, deviceSn, ownerId }: ConnectorChatActivation,
  { id, name }: Pick<ConnectorProvider, "id" | "name">,
  connectionId: string,
): Promise<boolean> {
  const isCurrent =
    currentConnectorIdentityKey() === identityKey &&
    tokenStorage.getUserSub() === ownerId &&
    canonicalSn(useConnectionStore.getState().targetSn ?? "") === deviceSn;
  if (!isCurrent) throw new Error("connector_activation_context_changed");
  // Which accounts the device's agents may use may have changed with this one.
  await loadAccountUsage(true).catch(() => {});
  const created: ChatTarget = { kind: "app", id, connectionId };
  return activateConnectorForChat({ created, agentId, sessionId, preserveClosed: true }, name);
}

/** Switches on what the user has just got for a chat. The account stays in any case. */
async function switchOnInChat(
  identityKey: string,
  activation: ConnectorChatActivation | undefined,
  provider: ConnectorProvider,
  connectionId: string,
): Promise<boolean> {
  if (!activation) return false;
  try {
    return await activateConfirmedChatConnector(identityKey, activation, provider, connectionId);
  } catch (error) {
    console.warn("[connectors] a new connector couldn't be switched on in its chat:", error);
    return false;
  }
}

/** Lets the agents of the device use one account, and switches its service on in the chat that needs it. */
export async function allowOnDeviceAndInChat(
  provider: Pick<ConnectorProvider, "id" | "name">,
  connectionId: string,
  activation: ConnectorChatActivation | undefined,
): Promise<void> {
  await allowAccountOnDevice(connectionId);
  if (!activation) return;
  const created: ChatTarget = { kind: "app", id: provider.id, connectionId };
  await activateConnectorForChat({ ...activation, created }, provider.name).catch((error: unknown) =>
    console.warn("[connectors] a service couldn't be switched on in its chat:", error),
  );
}

type Options = Omit<ConnectOptions, "onConnected"> & { activation?: ConnectorChatActivation | undefined };

/** Connects an account from within a chat, and switches it on there once it is connected. Called within the click. */
export function startChatProviderAuthorization(
  provider: ConnectorProvider,
  authorization: ConnectorAuthorizationIntent,
  { activation, ...options }: Options = {},
): void {
  const identityKey = currentConnectorIdentityKey();
  trackChatJourneyEvent("tolv_chat_connectclick", { connector_type: provider.id });
  const onConnected = async (account: ConnectorAccount) => {
    if (await switchOnInChat(identityKey, activation, provider, account.id))
      trackChatJourneyEvent("tolv_chat_connectorsuccess", { connector_type: provider.id });
  };
  connectAccount(provider, authorization, { ...options, agentId: activation?.agentId, onConnected });
}
