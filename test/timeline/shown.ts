import type { AppActivity, Message } from "#src/utils/chat/timeline/records.ts";
import { isShown } from "#src/utils/chat/timeline/body.ts";

/** What a conversation shows, without the numbers by which copies of it are told apart. */
export function shown(messages: readonly Message[]): unknown[] {
  return messages
    .filter((message) => message.visible !== false)
    .map((message) => ({
      role: message.role,
      content: message.content,
      ...(message.role === "agent" && {
        status: message.aborted ? "aborted" : message.agentStatus,
        finishedAt: message.turnFinishedAt,
        todos: message.todoList,
        cards: [message.chatAttachments, message.permissionRequest, message.subTasks, message.suggestions],
        error: message.errorRecovery,
        waits: [message.awaitingApproval, message.awaitingClarify, message.awaitingQuestionItemId].filter(Boolean),
        rows: (message.activities ?? []).filter(isShown).map((row) => shownRow(row, message)),
      }),
    }));
}

const HIDDEN = new Set([
  "id",
  "canonicalOmitted",
  "activityId",
  "createdSeq",
  "updatedSeq",
  "lastFanoutSeq",
  "textBodyAuthority",
  "turnId",
]);

const TIMES = ["startedAt", "finishedAt", "durationMs"];

function shownRow(row: AppActivity, host: Message): unknown {
  const fields = Object.entries(row).filter(([name, value]) => !HIDDEN.has(name) && value !== undefined);
  // A row that left its text out shows the reply's own.
  const told = Object.fromEntries(fields);
  if (row.kind === "todo" || row.kind === "subagent") for (const time of TIMES) delete told[time];
  return { ...told, ...(row.kind === "text" && row.canonicalOmitted && { text: host.content }) };
}

/** The same without times, for devices with a clock of their own. */
export function timeless(rows: unknown): unknown {
  return JSON.parse(JSON.stringify(rows, (name, value: unknown) => (/(At|Ms)$/.test(name) ? undefined : value)));
}
