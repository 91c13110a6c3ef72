import type { ChatHistoryPage } from "../local-server/domains/chat.ts";
import type { LocalServerClient } from "../local-server/index.ts";

export type { ChatHistoryPage, LocalServerClient };

type LoadedMessage = { id: string; role: string; turnId?: string | undefined };
type Failure = { unavailable?: boolean };

/** What the reveal needs of the stores, which rank above it. */
export type ChatAccess = {
  /** Changes with the account session and the device. */
  resourceKey: () => string;
  client: () => LocalServerClient | undefined;
  /** The result stays true while account, device and connection are the same. */
  captureSource: () => () => boolean;
  overrideRevision: (conversationId: string) => number;
  /** The mark of a conversation that is gone. */
  unavailability: (conversationId: string) => Failure | undefined;
  clearUnavailability: (conversationId: string, seen: Failure) => void;
  isListed: (agentId: string, conversationId: string) => boolean;
  confirmSession: (
    client: LocalServerClient,
    agentId: string,
    conversationId: string,
    isCurrent: () => boolean,
  ) => Promise<void>;
  show: (agentId: string, conversationId: string) => void;
  isShown: (agentId: string, conversationId: string) => boolean;
  messages: (conversationId: string) => readonly LoadedMessage[];
  /** Tells of every change of the messages. */
  subscribe: (changed: () => void) => () => void;
  markRead: (agentId: string, conversationId: string) => void;
};
