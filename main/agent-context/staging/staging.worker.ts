import { parentPort } from "node:worker_threads";
import { InTurn } from "#shared/in-turn.ts";
import { makeSnapshot, unpackedSize } from "./snapshot.ts";
import { toStageError } from "./stage-error.ts";
import type { Answer, Question } from "./staging-thread.ts";

/** Masking keeps a processor busy for seconds, so it has a thread of its own. */
const turns = new InTurn();

async function answerTo({ id, copy, measure }: Question): Promise<Answer> {
  try {
    if (measure !== undefined) return { id, size: await unpackedSize(measure) };
    return { id, ...(await makeSnapshot(copy.source, copy.target)) };
  } catch (error) {
    const { code, message } = toStageError(error);
    return { id, failure: { code, detail: message } };
  }
}

parentPort?.on("message", (question: Question) => {
  void turns.run("", () => answerTo(question)).then((answer) => parentPort?.postMessage(answer, []));
});
