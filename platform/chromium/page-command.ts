import type { Parameters } from "./protocol.ts";

/** Gives one command of the debugging protocol to a page. */
export type PageCommand = <Result = Parameters>(method: string, params?: Parameters) => Promise<Result>;

/** What an expression comes to in the page's own world. `userGesture` lets it do what needs a click. */
export async function evaluate(command: PageCommand, expression: string, userGesture = false): Promise<unknown> {
  const { result } = await command<{ result: { value?: unknown } }>("Runtime.evaluate", {
    expression,
    returnByValue: true,
    awaitPromise: true,
    userGesture,
  });
  return result.value;
}
