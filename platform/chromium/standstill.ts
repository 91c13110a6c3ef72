import type { PageCommand } from "./page-command.ts";
import type { Parameters } from "./protocol.ts";

type Paused = { callFrames: { callFrameId: string; functionName: string }[] };
type Value = { result: { value?: unknown; objectId?: string } };

const STACK = `(() => {
  const before = Error.stackTraceLimit;
  Error.stackTraceLimit = 50;
  const { stack } = new Error();
  Error.stackTraceLimit = before;
  return stack;
})()`;

/**
 * Two questions can't wait in a page: where a file lies, and whether the page may unload. The page stops with its
 * question in `asked`, gets the answer written into it and goes on. Every other stop in a page goes on at once.
 */
export async function answerStandstill(
  paused: Parameters,
  command: PageCommand,
  mayUnload: (wantsToStay: boolean) => boolean,
  gives: (path: string) => void,
  hearStack?: (stack: string) => void,
): Promise<void> {
  const [frame] = (paused as Paused).callFrames;
  const evaluate = (expression: string, returnByValue = true) =>
    command<Value>("Debugger.evaluateOnCallFrame", { callFrameId: frame?.callFrameId, expression, returnByValue });
  try {
    if (frame?.functionName === "mayUnload") {
      const { result } = await evaluate("asked.wantsToStay");
      if (!mayUnload(result.value === true)) await evaluate("asked.refused = true");
    } else if (frame?.functionName === "pathOf") {
      const { result } = await evaluate("asked.file", false);
      const { path } = await command<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
      gives(path);
      await evaluate(`asked.path = ${JSON.stringify(path)}`);
    } else if (hearStack) {
      const { result } = await evaluate(STACK);
      hearStack(String(result.value));
    }
  } catch {
    // What isn't a file has no path.
  } finally {
    await command("Debugger.resume");
  }
}
