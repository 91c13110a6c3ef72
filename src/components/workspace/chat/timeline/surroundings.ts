import { createContext, type ReactNode, useContext } from "react";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";

/** What all rows of one turn share. */
export type TurnSurroundings = {
  /** The turn has ended, so whatever still looks busy isn't. */
  terminal: boolean;
  messageId: string;
  /** Under this name the turn's folds are remembered; without a scope only as long as they are shown. */
  turnKey: string;
  scope?: ChatViewScope | undefined;
  turnId?: string | undefined;
  sessionId?: string | null | undefined;
  agentId?: string | undefined;
  suppressTables?: boolean | undefined;
  /** New words fade in. The scope names what is being revealed. */
  softReveal?: { scope: string; active: boolean } | undefined;
  /** What the user said inside the turn. */
  renderReply?: ((message: Message) => ReactNode) | undefined;
  /** Pictures and films that a call has brought, below its row. */
  renderMedia?: ((itemId: string) => ReactNode) | undefined;
};

export const TurnContext = createContext<TurnSurroundings>({
  terminal: false,
  messageId: "",
  turnKey: "",
});
export const useTurn = (): TurnSurroundings => useContext(TurnContext);
