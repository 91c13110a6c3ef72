import { BoundedMap } from "#shared/bounded-map.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import type { ConnectorKind } from "#src/services/connectors/policies/rows.ts";
import type {
  ConnectorAccount,
  ConnectorAuthorizationIntent,
  ConnectorProvider,
} from "#src/services/connectors/index.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import { isMissingRouteError } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "../../connection/index.ts";
import { connectAccount, type ConnectOptions } from "../../connectors/connecting.ts";
import { currentConnectorIdentityKey } from "../../connectors/identity.ts";
import { loadAccountUsage } from "../../connectors/sources.ts";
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
  created: { kind: ConnectorKind; id: string };
  agentId: string;
  sessionId: string;
  /** What the user has switched off in that chat stays off. */
  preserveClosed?: boolean;
};

/** Switches a connector on in one chat, whether that is on show or not. False when the user has it off there. */
export const activateConnectorForChat = (activation: Activation): Promise<boolean> =>
  changingChoice(activation.sessionId, () => activate(activation));

async function activate({ created, agentId, sessionId, preserveClosed }: Activation): Promise<boolean> {
  const wanted = overrideOf({ target_kind: created.kind, target_id: created.id, enabled: true });
  const choice: Choice | undefined = await refreshConnectorChoice(agentId, sessionId);
  if (!choice) {
    // Nobody has chosen yet, so everything is on. It stays so when the next message says what that is.
    connectedFor.set(sessionId, [...connectedSince(sessionId), wanted]);
    return true;
  }
  const known = choice.find(({ provider }) => provider === wanted.provider);
  if (known?.enabled) return true;
  if (known && preserveClosed) return false;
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
  providerId: string,
): Promise<boolean> {
  const isCurrent =
    currentConnectorIdentityKey() === identityKey &&
    tokenStorage.getUserSub() === ownerId &&
    canonicalSn(useConnectionStore.getState().targetSn ?? "") === deviceSn;
  if (!isCurrent) throw new Error("connector_activation_context_changed");
  // Which accounts the device's agents may use may have changed with this one.
  await loadAccountUsage(true).catch(() => {});
  return activateConnectorForChat({
    created: { kind: "app", id: providerId },
    agentId,
    sessionId,
    preserveClosed: true,
  });
}

const READY_MS = 12_000;
const READY_AGAIN_MS = 2000;
const MOST_LOOKS = 10;

/**
 * Whether the chat sees the tools of what was just connected. A device brings them by itself, which may take a while. One
 * that can't be asked has nothing to say against it.
 */
export async function isReadyForChat(
  { agentId, sessionId }: ConnectorChatActivation,
  providerId: string,
  connectionId: string,
): Promise<boolean> {
  const client = getCurrentLocalServerClient();
  if (!client) return false;
  const target = { agent_id: agentId, session_id: sessionId, target_kind: "app", target_id: providerId };
  for (let look = 0; look < MOST_LOOKS; look++) {
    if (look) await pause(READY_AGAIN_MS);
    if (client !== getCurrentLocalServerClient()) return false;
    try {
      const asked = { ...target, connection_id: connectionId };
      const told = await client.checkChatConnectorReadiness(asked, { timeoutMs: READY_MS });
      if (told.provider === providerId && told.ready && told.tool_count > 0) return true;
    } catch (error) {
      if (isMissingRouteError(error)) return true;
      console.warn("[connectors] a device can't say yet whether a chat sees its tools:", error);
    }
  }
  return false;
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
  const onConnected = async ({ id }: ConnectorAccount): Promise<boolean> => {
    if (!activation) return true;
    try {
      if (!(await activateConfirmedChatConnector(identityKey, activation, provider.id))) return true;
      trackChatJourneyEvent("tolv_chat_connectorsuccess", { connector_type: provider.id });
      return await isReadyForChat(activation, provider.id, id);
    } catch (error) {
      console.warn("[connectors] a new connector couldn't be switched on in its chat:", error);
      return true;
    }
  };
  connectAccount(provider, authorization, { ...options, agentId: activation?.agentId, onConnected });
}
