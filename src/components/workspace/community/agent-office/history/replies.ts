import { connectorGuideFromActivities } from "#src/services/connectors/guides/guide.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { turnRepliesView } from "#src/utils/chat/timeline/views/replies.ts";
import { questionOf } from "#src/utils/chat/timeline/views/rows.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";
import { producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import { wordsOf } from "../jobs/words-of.ts";

/** Something that was said between the user and an agent. */
export interface OfficeReplyLine {
  id: string;
  role: "user" | "agent";
  text: string;
  createdAt: string;
  turnId?: string;
  /** What the device's copy and the chat's own have in common, whose ids differ. */
  twin?: string;
  /** The reply that has brought more than words: files, a connection that is missing, or why it failed. */
  brought?: { message: Message; conversationId: string };
}
export const OFFICE_HISTORY_MESSAGE_LIMIT = 60;
export const OFFICE_HISTORY_SESSION_LIMIT = 4;
const PAGE = 30;
const byTime = <One extends { rank: number }>(lines: One[]) => lines.sort((left, right) => left.rank - right.rank);

interface Said {
  /** The user's answer stands at the time of the reply that has asked for it. */
  host: Message;
  line: Pick<OfficeReplyLine, "id" | "role" | "text" | "turnId" | "twin" | "brought">;
}
const bringsMore = ({ chatAttachments, activities = [], errorRecovery }: Message): boolean =>
  errorRecovery !== undefined ||
  producedFilesView(chatAttachments).length > 0 ||
  connectorGuideFromActivities(activities) !== undefined;

/** What was said, in order: a question that was answered, the answer, and then how the reply goes on. */
function saidIn(messages: readonly Message[], conversationId: string): Said[] {
  const { byHostId, embeddedUserIds } = turnRepliesView(messages);
  const lineOf = (host: Message, message: Message, text: string, part = ""): Said[] => {
    const { id, role, turnId, clientMsgId } = message;
    const twin = role === "user" ? clientMsgId : turnId;
    const known = { ...(turnId && { turnId }), ...(twin && { twin: `${role}:${twin}${part}` }) };
    const brought = role === "agent" && !part && bringsMore(message) ? { message, conversationId } : undefined;
    if (text === "" && !brought) return [];
    return [{ host, line: { id: id + part, role, text, ...known, ...(brought && { brought }) } }];
  };
  return messages.flatMap((message) => {
    if (embeddedUserIds.has(message.id)) return [];
    const answers = (byHostId.get(message.id) ?? []).flatMap((answer) => {
      const asked = questionOf(answer);
      const question = message.activities?.find((row) => row.kind === "text" && row.itemId === asked);
      return [
        ...(question?.kind === "text"
          ? lineOf(message, message, cleanTimelineText(question.text).trim(), `-${asked}`)
          : []),
        ...lineOf(message, answer, wordsOf(answer)),
      ];
    });
    const words = wordsOf(message);
    // Until it goes on, the answered question is still the last that it has said.
    const isSaid = answers.some(({ line }) => line.text === words) && !bringsMore(message);
    return [...answers, ...(isSaid ? [] : lineOf(message, message, words))];
  });
}
export const newestFirst = (conversations: readonly Conversation[]) =>
  [...conversations].sort((left, right) => right.updatedAt - left.updatedAt);

/** What the device remembers of the latest talks. A session that can't be read is left out. */
export async function readOfficeAgentReplyHistory(
  client: Pick<LocalServerClient, "listChatSessions" | "getChatSessionHistory">,
  agentId: string,
): Promise<OfficeReplyLine[]> {
  const listed = await client.listChatSessions(agentId);
  const sessions = listed
    .toSorted((left, right) => (right.updated_at ?? 0) - (left.updated_at ?? 0))
    .slice(0, OFFICE_HISTORY_SESSION_LIMIT);
  const read = await Promise.allSettled(
    sessions.map(async ({ id, updated_at: updatedAt = 0 }) => {
      const { messages } = await client.getChatSessionHistory(agentId, id, { limit: PAGE });
      const said = saidIn(toAppMessages(messages), id);
      return said.map(({ host: { createdAt }, line }, index) => ({
        line: {
          ...line,
          id: historyLineId(id, line.id || String(index)),
          createdAt: createdAt || new Date(updatedAt).toISOString(),
        },
        rank: Date.parse(createdAt) || updatedAt + index / Math.max(1, said.length),
      }));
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
    .slice(0, OFFICE_HISTORY_SESSION_LIMIT)
    .flatMap(({ id: conversationId, updatedAt }) =>
      saidIn((messagesByConv[conversationId] ?? []).slice(-OFFICE_HISTORY_MESSAGE_LIMIT), conversationId).map(
        ({ host: { createdAt }, line }, index) => ({
          rank: Date.parse(createdAt) || updatedAt + index / 1000,
          line: {
            ...line,
            id: line.id.startsWith("hist-")
              ? historyLineId(conversationId, line.id)
              : `office-local-${conversationId}-${line.id}`,
            createdAt,
          },
        }),
      ),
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
  const ours = local.slice(-OFFICE_HISTORY_MESSAGE_LIMIT);
  const idsByTwin = new Map(ours.flatMap(({ twin, id }) => (twin ? [[twin, id]] : [])));
  const theirs = remote
    .slice(-OFFICE_HISTORY_MESSAGE_LIMIT)
    .map((line) => ({ ...line, id: idsByTwin.get(line.twin ?? "") ?? line.id }));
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
