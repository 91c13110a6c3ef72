import { createContext } from "react";
import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";

/** The agent whose reply is drawn; its relative paths lie in its own folder. */
export const AgentContext = createContext<string | undefined>(undefined);

/** The chat in which the reply stands. Texts from elsewhere have none. */
export const ConversationContext = createContext<string | undefined>(undefined);

/** The files that the turn produced, given by the message around its texts. Code that names one opens it. */
export const ProducedLinksContext = createContext<ProducedFile[]>([]);
