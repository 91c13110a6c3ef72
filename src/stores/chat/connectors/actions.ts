import type { ChatConnectorOverride } from "#src/services/local-server/index.ts";
import type { ChatState, SetChat } from "../state.ts";

type Overrides = readonly ChatConnectorOverride[];

/** What the choice is about, apart from what was chosen. */
function targetOf(override: ChatConnectorOverride): string {
  return JSON.stringify([
    override.provider,
    ...("target_id" in override ? [override.target_kind, override.target_id] : []),
  ]);
}

/** What a chat may reach: the user's choice, and the picture of the agent's rights that goes with it. */
export function connectorActions(set: SetChat, get: () => ChatState) {
  function getConnectorOverrides(convId: string): Overrides {
    return get().connectorOverridesByConv[convId] ?? [];
  }

  /** The user's choice of connectors for a conversation. What was prepared under another choice is dropped. */
  function setConnectorOverrides(convId: string, overrides: Overrides): void {
    set(({ connectorOverridesByConv, connectorOverrideRevisionByConv: revisions }) => ({
      connectorOverridesByConv: { ...connectorOverridesByConv, [convId]: overrides },
      connectorOverrideRevisionByConv: { ...revisions, [convId]: (revisions[convId] ?? 0) + 1 },
    }));
  }

  function setConnectorOverride(convId: string, override: ChatConnectorOverride): void {
    const others = getConnectorOverrides(convId).filter((known) => targetOf(known) !== targetOf(override));
    setConnectorOverrides(convId, [...others, override]);
  }

  return { getConnectorOverrides, setConnectorOverrides, setConnectorOverride };
}
