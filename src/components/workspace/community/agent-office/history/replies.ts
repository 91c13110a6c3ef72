import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { Conversation } from "#src/stores/chat/converters/conversation.ts";
import { toAppMessages } from "#src/stores/chat/converters/history-messages.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";

/** Something that was said between the user and an agent. */
export interface OfficeReplyLine {
  id: string;
  role: "user" | "agent";
  text: string;
  createdAt: string;
  turnId?: string;
}
export const OFFICE_HISTORY_MESSAGE_LIMIT = 60;
const MOST_SESSIONS = 4;
const PAGE = 30;
const byTime = <One extends { rank: number }>(lines: One[]) => lines.sort((left, right) => left.rank - right.rank);
const hasText = ({ role, content }: Message) => (role === "user" || role === "agent") && content.trim() !== "";
const withTurn = ({ turnId }: Message) => (turnId ? { turnId } : {});
const newestFirst = (conversations: readonly Conversation[]) =>
  [...conversations].sort((left, right) => right.updatedAt - left.updatedAt);

/** What the device remembers of the latest talks. A session that can't be read is left out. */
export async function readOfficeAgentReplyHistory(
  client: Pick<LocalServerClient, "listChatSessions" | "getChatSessionHistory">,
  agentId: string,
): Promise<OfficeReplyLine[]> {
  const listed = await client.listChatSessions(agentId);
  const sessions = listed
    .toSorted((left, right) => (right.updated_at ?? 0) - (left.updated_at ?? 0))
    .slice(0, MOST_SESSIONS);
  const read = await Promise.allSettled(
    sessions.map(async ({ id, updated_at: updatedAt = 0 }) => {
      const { messages } = await client.getChatSessionHistory(agentId, id, { limit: PAGE });
      const known = toAppMessages(messages);
      return known.flatMap((message, index) => {
        if (!hasText(message)) return [];
        const line: OfficeReplyLine = {
          id: historyLineId(id, message.id || String(index)),
          role: message.role,
          text: message.content.trim(),
          createdAt: message.createdAt || new Date(updatedAt).toISOString(),
          ...withTurn(message),
        };
        return [{ line, rank: Date.parse(line.createdAt) || updatedAt + index / Math.max(1, known.length) }];
      });
    }),
  );
  const lines = read.flatMap((one) => (one.status === "fulfilled" ? one.value : []));
  return byTime(lines)
    .map(({ line }) => line)
    .slice(-OFFICE_HISTORY_MESSAGE_LIMIT);
}
/** The chat's own copy of a stored message goes by the same id. */
const historyLineId = (conversationId: string, messageId: string) =>
  `office-history-${conversationId}-${messageId.replace(/^hist-/, "")}`;

/** The same from what the chat has already. */
export function collectOfficeAgentReplyHistory(
  agentId: string,
  conversationsByAgent: Readonly<Record<string, readonly Conversation[]>>,
  messagesByConv: Readonly<Record<string, readonly Message[]>>,
): OfficeReplyLine[] {
  const ranked = newestFirst(conversationsByAgent[agentId] ?? [])
    .slice(0, MOST_SESSIONS)
    .flatMap(({ id: conversationId, updatedAt }) =>
      (messagesByConv[conversationId] ?? [])
        .filter(hasText)
        .slice(-OFFICE_HISTORY_MESSAGE_LIMIT)
        .map((message, index) => ({
          rank: Date.parse(message.createdAt) || updatedAt + index / 1000,
          line: {
            id: message.id.startsWith("hist-")
              ? historyLineId(conversationId, message.id)
              : `office-local-${conversationId}-${message.id}`,
            role: message.role,
            text: message.content.trim(),
            createdAt: message.createdAt,
            ...withTurn(message),
          } satisfies OfficeReplyLine,
        })),
    );
  return onePerId(byTime(ranked).map(({ line }) => line)).slice(-OFFICE_HISTORY_MESSAGE_LIMIT);
}

/** The first place and the last word count. */
const onePerId = (lines: readonly OfficeReplyLine[]): OfficeReplyLine[] => [
  ...new Map(lines.map((line) => [line.id, line])).values(),
];

/** Both in one order. Where they tell of the same, what the chat has is newer. */
export function mergeOfficeAgentReplyMessages(
  remote: readonly OfficeReplyLine[],
  local: readonly OfficeReplyLine[],
): OfficeReplyLine[] {
  const [theirs, ours] = [remote, local].map((lines) => lines.slice(-OFFICE_HISTORY_MESSAGE_LIMIT)) as [
    OfficeReplyLine[],
    OfficeReplyLine[],
  ];
  const width = ours.length + 1;
  const common = new Uint8Array((theirs.length + 1) * width);
  const at = (left: number, right: number) => common[left * width + right]!;
  for (let left = theirs.length - 1; left >= 0; left--)
    for (let right = ours.length - 1; right >= 0; right--)
      common[left * width + right] =
        theirs[left]!.id === ours[right]!.id
          ? at(left + 1, right + 1) + 1
          : Math.max(at(left + 1, right), at(left, right + 1));
  const merged: OfficeReplyLine[] = [];
  let [left, right] = [0, 0];
  while (left < theirs.length && right < ours.length) {
    if (theirs[left]!.id === ours[right]!.id) {
      merged.push(ours[right]!);
      left++;
      right++;
    } else if (at(left + 1, right) >= at(left, right + 1)) merged.push(theirs[left++]!);
    else merged.push(ours[right++]!);
  }
  return onePerId([...merged, ...theirs.slice(left), ...ours.slice(right)]).slice(-OFFICE_HISTORY_MESSAGE_LIMIT);
}
