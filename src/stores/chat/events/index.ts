import type { ChatEvent } from "#shared/chat-protocol.ts";

/** Where a frame comes from. The session is the one that its socket serves, or that the account's socket named. */
export type EventOrigin = { sessionId: string; by: "server" | "local" };

/** The one door through which frames change the chats. */
function applyChatEvent(_event: ChatEvent, _origin: EventOrigin): void {}

/** A turn of the conversation is over: it is free for what waits. */
function releaseCurrentTurnAndDrain(_convId: string, _turnId: string, _finalText?: string): void {}

export const eventFlows = { applyChatEvent, releaseCurrentTurnAndDrain };
