import type { ChatEvent } from "#shared/chat-protocol.ts";

/** Where a frame comes from. The session is the one that its socket serves, or that the account's socket named. */
export type EventOrigin = { sessionId: string; by: "server" | "local" };

export type Apply = (event: ChatEvent, origin: EventOrigin) => void;
