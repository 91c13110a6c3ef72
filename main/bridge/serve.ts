import type { Caller, Log, Shell, ShellWindow } from "#platform/shell.ts";
import { packBytes, unpackBytes } from "#shared/bridge/bytes.ts";
import {
  channelOf,
  type BlockingRequest,
  type Group,
  type Member,
  type OneWay,
  type Request,
  type Subscription,
  type WindowRole,
} from "#shared/bridge/kinds.ts";
import { bytesOfPages } from "./bytes.ts";
import { flowsOfPages } from "./flows.ts";

/** What a handler gets: every argument in its place, missing optional ones as undefined, then who asks. */
type Given<Arguments extends unknown[]> = [...given: Required<Arguments>, caller: Caller];
type HandlerOf<M> =
  M extends Request<infer Arguments, infer Answer, infer _Offered>
    ? (...given: Given<Arguments>) => Answer | Promise<Answer>
    : M extends BlockingRequest<infer Arguments, infer Answer>
      ? (...given: Given<Arguments>) => Answer
      : M extends OneWay<infer Arguments>
        ? (...given: Given<Arguments>) => void
        : never;

/** One handler for each call of a table. */
export type Handlers<Members> = {
  [K in keyof Members as Members[K] extends { accepts: unknown } ? K : never]: HandlerOf<Members[K]>;
};
/** Tells an event of a table to one window, or to every window that may hear it. */
export type Events<Members> = {
  [K in keyof Members as Members[K] extends Subscription<infer _Value> ? K : never]: Members[K] extends Subscription<
    infer Value
  >
    ? (value: Value, to?: ShellWindow) => void
    : never;
};
export type Serve = <Members>(table: Group<string, Members>, handlers: Handlers<Members>) => Events<Members>;

type Call = Extract<Member, { accepts: unknown }>;

/**
 * Answers the pages' calls. The shell has checked that a call comes from the main frame of one of our windows, on our
 * own origin; which window may ask for what is checked here, once for every feature.
 */
export function serveBridge(shell: Shell, log: Log): Serve {
  const bytes = bytesOfPages(shell);
  const flows = flowsOfPages(shell);

  return (table, handlers) => {
    const events: Record<string, unknown> = {};
    for (const [key, member] of Object.entries(table.members as Record<string, Member>)) {
      const channel = channelOf(table.name, key);
      if (member.kind === "subscription") {
        events[key] = (value: unknown, to?: ShellWindow) => {
          for (const window of to ? [to] : shell.windows) if (shows(window, member)) window.send(channel, value);
        };
      } else if (member.kind !== "local") {
        const handler = (handlers as unknown as Record<string, (...given: unknown[]) => unknown>)[key];
        if (handler) shell.handle(channel, (given, caller) => answer(channel, member, handler, given, caller));
      }
    }
    return events as Events<never>;
  };

  function answer(
    channel: string,
    call: Call,
    handler: (...given: unknown[]) => unknown,
    raw: unknown,
    caller: Caller,
  ) {
    if (!shows(caller.window, call)) {
      return refuse(channel, call, `a window that shows "${caller.window.role}"`, call.stranger);
    }
    const [arrived, flowing] = [bytes.arrivedFrom(caller.page), flows.of(caller.page)];
    const unpack = (argument: unknown) => unpackBytes(argument, arrived, flowing);
    const given = call.accepts(Array.isArray(raw) ? raw.map(unpack) : raw);
    if (!given) return refuse(channel, call, "arguments that it doesn't take");
    const result = handler(...given, caller);
    if (call.kind !== "request") return result;
    const pack = (value: unknown) => packBytes(value, (long) => bytes.keepFor(caller.page, long));
    return result instanceof Promise ? result.then(pack) : pack(result);
  }

  /** Says who or what was refused, never what the call carried. */
  function refuse(channel: string, call: Call, reason: string, told?: string): unknown {
    log("warning", `[bridge] ${channel} refused ${reason}`);
    if (call.kind === "one-way") return undefined;
    if (call.refusal) return call.refusal.answer;
    throw new Error(told ?? `${channel} isn't available here`);
  }
}

const shows = (window: ShellWindow, member: Member) => member.windows.includes(window.role as WindowRole);
