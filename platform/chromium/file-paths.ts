import type { Parameters } from "./protocol.ts";

type Command = <Result>(method: string, params: Parameters) => Promise<Result>;
type Paused = { callFrames: { callFrameId: string; functionName: string }[] };

/**
 * A page asks for the local path of a file and stands still in `pathOf` until the answer is filled in. Every
 * other stop in a page goes on at once.
 */
export async function answerPathOf(paused: Parameters, command: Command): Promise<void> {
  const [frame] = (paused as Paused).callFrames;
  try {
    if (frame?.functionName !== "pathOf") return;
    const evaluate = (expression: string) =>
      command<{ result: { objectId?: string } }>("Debugger.evaluateOnCallFrame", {
        callFrameId: frame.callFrameId,
        expression,
      });
    const { result } = await evaluate("asked.file");
    const { path } = await command<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
    await evaluate(`asked.path = ${JSON.stringify(path)}`);
  } catch {
    // Not a file: its path stays empty.
  } finally {
    await command("Debugger.resume", {});
  }
}
