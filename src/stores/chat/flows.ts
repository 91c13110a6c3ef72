import type { flows } from "./all-flows.ts";

/**
 * What the parts of the chat ask of one another, by name. They need each other in circles, so none of them imports
 * another: all reach their neighbours through this record, which `all-flows.ts` fills.
 *
 * Its type comes from the functions themselves. They must therefore name the types of their results.
 */
export type ChatFlows = typeof flows;
export const chatFlows = {} as ChatFlows;

const { promise, resolve } = Promise.withResolvers<ChatFlows>();
/** The first screen does without the flows; they come right after it. */
export const chatFlowsFilled = promise;

export function fillChatFlows(all: ChatFlows): void {
  Object.assign(chatFlows, all);
  resolve(chatFlows);
}
