import type { Parameters } from "./protocol.ts";

/** Gives one command of the debugging protocol to a page. */
export type PageCommand = <Result = Parameters>(method: string, params?: Parameters) => Promise<Result>;

/** What an expression comes to in the page's own world. */
export async function evaluate(command: PageCommand, expression: string): Promise<unknown> {
  const { result } = await command<{ result: { value?: unknown } }>("Runtime.evaluate", {
    expression,
    returnByValue: true,
  });
  return result.value;
}
