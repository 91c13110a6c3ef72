import type { BrowserHostCommand } from "#shared/pc-node.ts";
import { isRecord } from "#shared/readers.ts";

/** Both clocks of this computer when it greeted the device, and the device's own as it answered. */
export type HandshakeClock = { sentAt: number; sentMonotonic: number; deviceTime: number };
export type ClockNow = { now: number; monotonic: number };

/** Clocks tell whole milliseconds, on some systems every sixteenth. */
const QUANTUM_MS = 16;
const COMMAND_BUDGET_MS = 5000;
const REQUEST_BUDGET_MS = 900_000;

export class ClockError extends Error {
  override readonly name = "ClockError";
  readonly code: string;

  constructor(code: string) {
    super("the command's time can't be told");
    this.code = code;
  }
}

const unavailable = () => new ClockError("pc_powershell_clock_unavailable");

/**
 * A command that runs scripts says its times by the device's clock. A clock that went wrong meanwhile refuses: it mustn't
 * give an old request new time.
 */
export function powerShellLocalClock(
  command: BrowserHostCommand,
  clock: HandshakeClock | undefined,
  { now, monotonic }: ClockNow,
): BrowserHostCommand {
  if (!clock) return command;
  const { sentAt, sentMonotonic, deviceTime } = clock;
  const elapsed = monotonic - sentMonotonic;
  const areSound = Number.isSafeInteger(deviceTime) && deviceTime > 0 && [sentAt, now].every(Number.isSafeInteger);
  if (!Number.isFinite(elapsed) || elapsed < 0 || !areSound) throw unavailable();
  if (now < sentAt + Math.ceil(elapsed) - QUANTUM_MS) throw unavailable();

  const translated = (time: unknown, budget: number): number => {
    if (!Number.isSafeInteger(time)) throw new ClockError("pc_powershell_invalid_request");
    const left = Math.floor((time as number) - (deviceTime + elapsed));
    if (left <= 0) throw new ClockError("pc_powershell_request_expired");
    if (left > budget) throw unavailable();
    const local = (time as number) + sentAt - deviceTime - QUANTUM_MS;
    if (local <= now) throw new ClockError("pc_powershell_request_expired");
    if (!Number.isSafeInteger(local)) throw unavailable();
    return local;
  };
  const deadline_ms = translated(command.deadline_ms, COMMAND_BUDGET_MS);
  if (command.action !== "ps.submit" && command.action !== "ps.plan") return { ...command, deadline_ms };
  const params = isRecord(command.params) ? command.params : {};
  const expires_at = translated(params["expires_at"], REQUEST_BUDGET_MS);
  return { ...command, deadline_ms, params: { ...params, expires_at } };
}

/** The same moment by this computer's clock, however wrong one of both goes. The time of the way here is charged. */
export function localDeadline(time: number, clock: HandshakeClock | undefined, { now, monotonic }: ClockNow): number {
  if (!clock || !Number.isSafeInteger(time)) return time;
  const left = Math.floor(time - (clock.deviceTime + Math.max(0, monotonic - clock.sentMonotonic)));
  return now + left;
}
