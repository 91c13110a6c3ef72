import { useEffect, useState } from "react";
import { isRecord } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import { type ProducedFile, producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import { eachFileOnce, reportedFiles } from "#src/utils/chat-text/reported-files.ts";
import type { CronRunCard } from "#src/utils/schedule/runs/run-records.ts";
import { ownLife } from "#src/utils/session/index.ts";

const RUN_CARD_HISTORY_LIMIT = 20;

/**
 * The files of a run, from the message that has brought its result. Paths come from there alone: the chat has checked
 * them, and the run's own document may name anything.
 */
export async function loadRunCardFiles(
  client: LocalServerClient,
  agentId: string,
  { session_id: sessionId, anchor_message_id: anchor }: Pick<CronRunCard, "session_id" | "anchor_message_id">,
): Promise<ProducedFile[]> {
  if (!sessionId || anchor === null) return [];
  const page = await client.getChatSessionHistory(agentId, sessionId, {
    around: anchor,
    limit: RUN_CARD_HISTORY_LIMIT,
  });
  const host = page.messages.find(({ id }) => id === anchor);
  if (!host) return [];
  // The card and its files may stand on different rows of one turn.
  const rows = host.turn_id ? page.messages.filter((row) => row.turn_id === host.turn_id) : [host];
  const named = rows.flatMap((row) =>
    isRecord(row) && typeof row.content === "string" ? reportedFiles(row.content) : [],
  );
  const produced = toAppMessages(rows).flatMap(({ chatAttachments }) => producedFilesView(chatAttachments));
  return eachFileOnce([...named, ...produced]);
}

type CardFiles = { kind: "idle" | "loading" | "failed" } | { kind: "ready"; files: ProducedFile[] };

/** Asked for once, and only where there are some. */
export function useRunCardFiles(
  client: LocalServerClient | undefined,
  agentId: string,
  card: CronRunCard | null | undefined,
): CardFiles {
  const { session_id: sessionId = "", anchor_message_id: anchor = null, attachment_count: count = 0 } = card ?? {};
  const key = client && count > 0 && sessionId && anchor ? [agentId, sessionId, anchor].join("\0") : null;
  const [outcome, setOutcome] = useState<{ key: string; files: CardFiles }>();
  useEffect(() => {
    if (!key || !client) return undefined;
    const { isOver, end } = ownLife();
    const show = (files: CardFiles) => !isOver() && setOutcome({ key, files });
    loadRunCardFiles(client, agentId, { session_id: sessionId, anchor_message_id: anchor }).then(
      (files) => show({ kind: "ready", files }),
      () => show({ kind: "failed" }),
    );
    return end;
  }, [client, agentId, sessionId, anchor, key]);
  if (!key) return { kind: "idle" };
  return outcome?.key === key ? outcome.files : { kind: "loading" };
}
