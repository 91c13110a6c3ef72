import { filledText, mapped, type ReadBy, record } from "./readers.ts";

/** Control characters, and those that turn the reading direction and so could pass off one text as another. */
// oxlint-disable-next-line no-control-regex
const DISGUISE = /[\u0000-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/;

/** The id of an agent, a conversation or a turn, as host and pages hand it to each other. */
export const sessionPartId = mapped(filledText(512), (id) => (DISGUISE.test(id) ? undefined : id));

/** One turn of a conversation that the workspace is to show. */
export const agentNavigationTarget = record({
  agentId: sessionPartId,
  conversationId: sessionPartId,
  turnId: sessionPartId,
});
export type AgentNavigationTarget = ReadBy<typeof agentNavigationTarget>;
