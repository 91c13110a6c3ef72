import { t } from "#src/i18n/meeting.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import type { PieceWriter } from "./piece-writer.ts";

/** Whatever is told about the disk stands in one place. */
export const WRITE_NOTICE = "meeting-write";

/** The disk takes nothing for now. */
export const tellUnsaved = (text: () => string): void =>
  tellWaiting("warning", text, { id: WRITE_NOTICE, kind: "recording", row: () => t("meeting:rows.unsaved") });

/** Recordings that are over, and whose last pieces this page still holds because the disk takes nothing. */
const unwritten = new Map<string, PieceWriter>();
const writers = new Set<PieceWriter>();

/** Its file isn't whole yet, so it mustn't leave this computer. */
export const isUnwritten = (sessionId: string): boolean => unwritten.has(sessionId);

/** What the disk has refused is in this page alone, so the page stays, whoever wants it to go. */
function mustStay(): boolean {
  if (![...writers].some(({ isStuck }) => isStuck)) return false;
  tellUnsaved(() => t("meeting:staysToWrite"));
  return true;
}
const stay = (event: Event) => mustStay() && event.preventDefault();
let giveBackReload: (() => void) | undefined;
let reloadWaits = false;

export function watchWriter(writer: PieceWriter): void {
  writers.add(writer);
  if (giveBackReload) return;
  addEventListener("beforeunload", stay);
  // After a sign-out the page starts anew, which has to wait, too.
  giveBackReload = signOutSteps.fill("reload", () => {
    reloadWaits = mustStay();
    if (reloadWaits) return undefined;
    letGo();
    return signOutSteps.run("reload");
  });
}

function letGo(): void {
  removeEventListener("beforeunload", stay);
  giveBackReload?.();
  giveBackReload = undefined;
}

export function writerIsDone(writer: PieceWriter): void {
  writers.delete(writer);
  if (writers.size) return;
  letGo();
  if (reloadWaits) void signOutSteps.run("reload");
  reloadWaits = false;
}

export async function writeOn(sessionId: string, writer: PieceWriter): Promise<void> {
  unwritten.set(sessionId, writer);
  await writer.drained();
  unwritten.delete(sessionId);
  writerIsDone(writer);
}

/** The recording is deleted. Answers whether something of it was still to be written. */
export function forgetUnwritten(sessionId: string): boolean {
  const writer = unwritten.get(sessionId);
  writer?.end();
  return writer !== undefined;
}
