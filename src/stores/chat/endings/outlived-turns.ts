import { finite, openRecord, optional } from "#shared/readers.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { noteTurn, turnRecord } from "../turn-record.ts";
import { getTurnIdForConv, isPendingTurn } from "../turns.ts";
import { waitsForUser } from "./silent-turns.ts";

/** So long a silence is worth a question. */
const DOUBTFUL_SILENCE_MS = 60_000;
const ASK_MS = 10_000;
/** The device counts in whole seconds, and the way there takes its time. */
const INEXACT_MS = 5000;

const overview = openRecord({ uptime_seconds: optional(finite) });

/**
 * A device that has lost its power may go on listing the turn that it was at. Nobody works on that any more, and what waits
 * behind it would wait for nothing, so it is stopped as the user would do it.
 */
export async function stopOutlivedTurn(convId: string): Promise<void> {
  const turnId = getTurnIdForConv(convId);
  const { heardAt, begunAt, doubtedAt, stopping } = turnRecord(turnId);
  if (turnId === null || isPendingTurn(turnId) || heardAt === undefined || begunAt === undefined || stopping) return;
  if (Date.now() - heardAt < DOUBTFUL_SILENCE_MS || doubtedAt === heardAt || waitsForUser(convId, turnId)) return;
  noteTurn(turnId, { doubtedAt: heardAt });
  const client = getCurrentLocalServerClient();
  const told = await client?.getSystemOverview({ timeoutMs: ASK_MS }).catch(() => undefined);
  const isStill = getTurnIdForConv(convId) === turnId && turnRecord(turnId).heardAt === heardAt;
  if (!isStill) return;
  if (!told) return noteTurn(turnId, { doubtedAt: undefined });
  const { uptime_seconds: uptime = Infinity } = overview(told) ?? {};
  if (uptime * 1000 + INEXACT_MS > performance.now() - begunAt) return;
  console.warn("[chat] the device has started anew since the turn began:", convId, turnId);
  await chatFlows.cancelCurrentTurn(convId, { restoreComposerState: false });
}
