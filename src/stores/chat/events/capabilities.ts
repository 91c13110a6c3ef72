import { CHAT_FEATURES, type ChatFeature } from "#shared/chat-protocol.ts";
import type { ConversationCapabilities } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { Apply } from "./origin.ts";

const NAMES: Record<ChatFeature, keyof ConversationCapabilities> = {
  multiple_quotes: "multipleQuotes",
  steer: "steer",
  steer_lifecycle: "steerLifecycle",
};

/** What the device lets one do in the conversation. */
export const applyCapabilities: Apply = ({ data }, { sessionId }) => {
  const told = Array.isArray(data["features"]) ? data["features"] : [];
  const known = CHAT_FEATURES.filter((feature) => told.includes(feature));
  const capabilities = Object.fromEntries(known.map((feature) => [NAMES[feature], true]));
  useChatStore.setState(({ capabilitiesByConv }) => ({
    capabilitiesByConv: { ...capabilitiesByConv, [sessionId]: capabilities },
  }));
};
