import type { BlockingRequest, Group, Local, OneWay, Request, Subscription } from "./kinds.ts";
import type * as tables from "./tables.ts";

type OnPage<M> =
  M extends Request<infer _Arguments, infer _Answer, infer Offered>
    ? Offered
    : M extends BlockingRequest<infer Arguments, infer Answer>
      ? (...given: Arguments) => Answer
      : M extends OneWay<infer Arguments>
        ? (...given: Arguments) => void
        : M extends Subscription<infer Value>
          ? (listener: (value: Value) => void) => () => void
          : M extends Local<infer Value>
            ? Value
            : never;

type Both<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void
  ? All
  : never;
type MembersIn<Name extends string, Table> =
  Table extends Group<Name, infer Members> ? { [K in keyof Members]?: OnPage<Members[K]> } : never;

/** The page object that follows from these tables. */
export type PageObject<Table extends Group<string, unknown>> = Both<MembersIn<"", Table>> & {
  [Name in Exclude<Table["name"], "">]?: Both<MembersIn<Name, Table>>;
};

/**
 * The page object `desktop`. Every member may be missing: in a plain browser, in a detached chat, on an older host.
 * Pages test for the member that they need right where they use it.
 */
export type DesktopBridge = PageObject<(typeof tables)[keyof typeof tables]>;
