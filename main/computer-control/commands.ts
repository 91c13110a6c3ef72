import type { Log } from "#platform/shell.ts";
import { type CommandAnswer, SESSION_PREFIX, wireCommand } from "#shared/pc-node.ts";
import { isRecord } from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";
import { Refusal, refusal, refusalOf } from "./answers.ts";
import type { CommandLedger } from "./command-ledger.ts";
import type { Owner } from "./partition.ts";

export type HostCommand = {
  id: string;
  action: string;
  session_id: string;
  deadline_ms: number;
  params: Record<string, unknown>;
};

/** Conversations of agents, and the tasks that they do at their times. */
const SESSION = new RegExp(`^(${SESSION_PREFIX}|cron_)[^\\p{Cc}]+$`, "u");

export function readCommand(value: unknown, now: number): HostCommand {
  const command = wireCommand(value);
  if (!command) throw new Refusal("unsupported_command", "unsupported command");
  const { id, action, session_id, deadline_ms, params } = command;
  if (id === "" || id.length > 128 || session_id.length > 512 || !SESSION.test(session_id))
    throw new Refusal("pc_unscoped_command", "the command has no session");
  if (!Number.isSafeInteger(deadline_ms) || deadline_ms <= now) throw expired();
  return { id, action, session_id, deadline_ms, params: isRecord(params) ? params : {} };
}

export const expired = () => new Refusal("pc_command_expired", "the command's time is over");
const FAILED = new Refusal("pc_command_failed", "the command failed");

/** What a command asks for. Its times aren't part of that: they are told anew after each break in the line. */
function wishOf(command: Record<string, unknown>): string {
  const { deadline_ms: _, params, ...wish } = command;
  const { expires_at: _until, ...asked } = isRecord(params) ? params : {};
  return JSON.stringify({ ...wish, params: asked });
}

type Around = {
  ledger: CommandLedger;
  ownerOf: (partition: string) => Owner;
  log: Log;
};

/**
 * Carries a command out once, under the rights of the account that is signed in. When that changes, the device gets
 * nothing any more, whatever was found.
 */
export function serveCommand(
  { ledger, ownerOf, log }: Around,
  value: unknown,
  partition: string,
  work: (owner: Owner) => Promise<CommandAnswer>,
): Promise<CommandAnswer> {
  const refused = () => {
    try {
      ownerOf(partition);
      return undefined;
    } catch (error) {
      return refusalOf(error, FAILED);
    }
  };
  const none = refused();
  if (none) return Promise.resolve(none);
  const owner = ownerOf(partition);
  const taken = refusal("pc_account_changed", "this account isn't signed in here any more");
  const stillRefused = () => (owner.scope.isCurrent() ? refused() : taken);
  const id = isRecord(value) ? value["id"] : undefined;
  if (typeof id !== "string" || id === "" || id.length > 128)
    return Promise.resolve(refusal("unsupported_command", "unsupported command"));
  return ledger.run(partition, id, wishOf(value as Record<string, unknown>), async () => {
    try {
      const answer = await work(owner);
      return stillRefused() ?? answer;
    } catch (error) {
      if (!(error instanceof Refusal)) log("warning", "[computer-control] a command failed", error);
      return stillRefused() ?? refusalOf(error, FAILED);
    }
  });
}

export const beforeDeadline = <T>(deadline_ms: number, work: Promise<T>): Promise<T> =>
  withinTime(Math.max(1, deadline_ms - Date.now()), work, expired);
