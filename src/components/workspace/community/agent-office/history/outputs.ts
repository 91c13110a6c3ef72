import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { chatSessionViewToConversation, type Conversation } from "#src/utils/chat/converters/conversation.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { madeAt, type ProducedFile, producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";

/** Files that an agent made in one go. */
export interface OfficeAgentOutput {
  key: string;
  conversationId: string;
  files: readonly ProducedFile[];
  /** Milliseconds since 1970. */
  completedAt: number;
}
export interface OfficeAgentOutputs {
  outputs: readonly OfficeAgentOutput[];
  /** There may be more than are listed. */
  partial: boolean;
}
export const OUTPUT_LIMIT = 40;
const MOST_MESSAGES = 120;
const MOST_PAGES = 4;
const PAGE = 20;

const mergeFiles = (...lists: (readonly ProducedFile[])[]): ProducedFile[] => [
  ...new Map(lists.flat().map((file) => [file.path, file])).values(),
];
const newestFirst = (outputs: Iterable<OfficeAgentOutput>) =>
  [...outputs].sort((left, right) => right.completedAt - left.completedAt).slice(0, OUTPUT_LIMIT);
const isFinished = ({ agentStatus, aborted }: Message) =>
  !aborted && (agentStatus === undefined || agentStatus === "done");

/** What stands in the chats that this window has. A turn that isn't finished hasn't delivered yet. */
export function projectOfficeAgentOutputHistory(
  agentId: string,
  conversationsByAgent: Readonly<Record<string, readonly Conversation[]>>,
  messagesByConv: Readonly<Record<string, readonly Message[]>>,
): OfficeAgentOutput[] {
  const outputs = new Map<string, OfficeAgentOutput>();
  const unfinished = new Set<string>();
  for (const { id: conversationId, updatedAt } of conversationsByAgent[agentId] ?? [])
    for (const message of (messagesByConv[conversationId] ?? []).slice(-MOST_MESSAGES)) {
      if (message.role !== "agent") continue;
      const key = `${conversationId}:${message.turnId ?? message.id}`;
      if (!isFinished(message)) unfinished.add(key);
      const known = outputs.get(key);
      outputs.set(key, {
        key,
        conversationId,
        files: mergeFiles(known?.files ?? [], producedFilesView(message.chatAttachments)),
        completedAt: Math.max(known?.completedAt ?? 0, Date.parse(message.createdAt) || updatedAt),
      });
    }
  return newestFirst([...outputs.values()].filter(({ key, files }) => files.length > 0 && !unfinished.has(key)));
}

/** What the device lists. What has come before a page fails stays. */
export async function readOfficeAgentProducedFileHistory(
  client: Pick<LocalServerClient, "listProducedFiles">,
  agentId: string,
): Promise<OfficeAgentOutputs> {
  const outputs: OfficeAgentOutput[] = [];
  const seen = new Set<string>();
  let [cursor, partial] = ["", false];
  for (let page = 0; page < MOST_PAGES && outputs.length < OUTPUT_LIMIT; page++) {
    try {
      const answer = await client.listProducedFiles(agentId, { limit: PAGE, ...(cursor && { cursor }) });
      for (const { session_id: conversationId, files, updated_at: updatedAt, truncated } of answer.sessions) {
        partial ||= truncated === true;
        const completedAt = Math.max(...files.map(({ mtime }) => madeAt(mtime)), files.length ? 0 : updatedAt);
        if (files.length) outputs.push({ key: conversationId, conversationId, files, completedAt });
      }
      cursor = answer.next_cursor;
    } catch (error) {
      if (!outputs.length) throw error;
      return { outputs: newestFirst(outputs), partial: true };
    }
    if (!cursor) return { outputs: newestFirst(outputs), partial };
    // A listing that leads back to itself would never end.
    if (seen.has(cursor)) break;
    seen.add(cursor);
  }
  return { outputs: newestFirst(outputs), partial: true };
}

/** Older devices name no turns. What an agent has said between two messages of the user is one. */
function withTurns(messages: readonly Message[]): Message[] {
  let turn = 0;
  return messages.map((message) => {
    if (message.role !== "agent") turn++;
    return message.turnId === undefined ? { ...message, turnId: `legacy-turn:${turn}` } : message;
  });
}

const MOST_SESSIONS = 12;
/** The same of a device that keeps no such list: from what was said in its latest conversations. */
export async function readOfficeAgentOutputHistory(
  client: Pick<LocalServerClient, "listChatSessions" | "getChatSessionHistory">,
  agentId: string,
): Promise<OfficeAgentOutputs> {
  const sessions = (await client.listChatSessions(agentId))
    .toSorted((left, right) => (right.updated_at ?? 0) - (left.updated_at ?? 0))
    .slice(0, MOST_SESSIONS);
  const read = await Promise.allSettled(
    sessions.map(({ id }) => client.getChatSessionHistory(agentId, id, { limit: MOST_MESSAGES })),
  );
  const failed = read.filter((one) => one.status === "rejected");
  if (sessions.length && failed.length === sessions.length) throw failed[0]!.reason;
  const messages = read.map((one) => (one.status === "fulfilled" ? withTurns(toAppMessages(one.value.messages)) : []));
  return {
    outputs: projectOfficeAgentOutputHistory(
      agentId,
      { [agentId]: sessions.map((session) => chatSessionViewToConversation(session, agentId)) },
      Object.fromEntries(sessions.map(({ id }, index) => [id, messages[index]!])),
    ),
    partial: failed.length > 0,
  };
}

/** Each file once, where it was made last; what the chat has says more exactly in which turn. */
export function mergeOfficeAgentOutputHistory(
  local: readonly OfficeAgentOutput[],
  remote: readonly OfficeAgentOutput[],
): OfficeAgentOutput[] {
  const known = new Set(local.flatMap(({ files }) => files.map(({ path }) => path)));
  const others = remote.flatMap((output) => {
    const files = output.files.filter(({ path }) => !known.has(path));
    return files.length ? [{ ...output, files }] : [];
  });
  return newestFirst([...local, ...others]);
}
