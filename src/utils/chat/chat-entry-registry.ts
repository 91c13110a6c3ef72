import type { ChatSendContext, ChatSendContextKind } from "./timeline/records.ts";
import type { TurnIntent } from "./turn-intent.ts";

export type ChatCapability =
  | "attachments"
  | "quotes"
  | "response_mode"
  | "goal"
  | "skill_slug"
  | "chat.answer"
  | "chat.steer"
  | "local_queue";

export type ChatEntrySpec = {
  allowedContextKinds: readonly ChatSendContextKind[];
  actions: readonly string[];
  capabilities: readonly ChatCapability[];
};

/** Places that show the whole chat panel offer all that its composer can do. */
const panel = (...allowedContextKinds: ChatSendContextKind[]): ChatEntrySpec => ({
  allowedContextKinds,
  actions: ["creation_recommendation"],
  capabilities: [
    "attachments",
    "quotes",
    "response_mode",
    "goal",
    "skill_slug",
    "chat.answer",
    "chat.steer",
    "local_queue",
  ],
});

/** What a message may carry, by the place in the client that it is sent from. */
export const CHAT_ENTRY_REGISTRY = {
  main: panel("context_library", "attachment_paths"),
  landing: panel("context_library", "attachment_paths"),
  app_sidebar: panel("app_sidebar"),
  app_creation: panel("app_creation"),
  context_library: panel("context_library"),
  guide_ai: {
    allowedContextKinds: ["guide_ai"],
    actions: [],
    capabilities: ["attachments", "quotes", "chat.answer", "chat.steer", "local_queue"],
  },
} as const satisfies Record<string, ChatEntrySpec>;
export type ChatEntryId = keyof typeof CHAT_ENTRY_REGISTRY;

/** What a declared action may carry besides, whatever its entry allows. */
export const ACTION_CONTEXT_KINDS: Readonly<Record<string, readonly ChatSendContextKind[]>> = {
  creation_recommendation: ["creation_recommendation"],
};

/** What of an old message's context its entry takes today. */
export function contextForEntry(
  context: ChatSendContext | undefined,
  entryId: ChatEntryId,
  action: string | undefined,
): ChatSendContext {
  const { allowedContextKinds }: ChatEntrySpec = CHAT_ENTRY_REGISTRY[entryId];
  const ofAction = (action !== undefined && ACTION_CONTEXT_KINDS[action]) || [];
  return (context ?? []).filter(({ kind }) => allowedContextKinds.includes(kind) || ofAction.includes(kind));
}

export type ChatEntryInput = {
  context?: ChatSendContext | undefined;
  action?: string | undefined;
  hasAttachments?: boolean;
  hasQuotes?: boolean;
  hasResponseMode?: boolean;
  hasGoal?: boolean;
  hasSkillSlug?: boolean;
  intent?: TurnIntent | undefined;
};

export function assertChatEntry(entryId: string, input: ChatEntryInput): void {
  if (!Object.hasOwn(CHAT_ENTRY_REGISTRY, entryId)) throw new Error("Unknown chat entry id");
  const { allowedContextKinds, actions, capabilities }: ChatEntrySpec = CHAT_ENTRY_REGISTRY[entryId as ChatEntryId];
  const { action, intent } = input;

  const ofAction = action && Object.hasOwn(ACTION_CONTEXT_KINDS, action) ? ACTION_CONTEXT_KINDS[action]! : [];
  const stranger = input.context?.find(({ kind }) => !allowedContextKinds.includes(kind) && !ofAction.includes(kind));
  if (stranger) throw new Error(`Chat entry ${entryId} cannot send context kind ${stranger.kind}`);
  if (action && !actions.includes(action)) throw new Error(`Chat entry ${entryId} cannot send action ${action}`);

  const needs: [needed: boolean | undefined, ChatCapability][] = [
    [input.hasAttachments, "attachments"],
    [input.hasQuotes, "quotes"],
    [input.hasResponseMode, "response_mode"],
    [input.hasGoal, "goal"],
    [input.hasSkillSlug, "skill_slug"],
    [intent?.kind === "answer", "chat.answer"],
    [intent?.kind === "steer", "chat.steer"],
    [intent?.kind === "queue", "local_queue"],
  ];
  const lacking = needs.find(([needed, capability]) => needed && !capabilities.includes(capability));
  if (lacking) throw new Error(`Chat entry ${entryId} lacks capability ${lacking[1]}`);
}
