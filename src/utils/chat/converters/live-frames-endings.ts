import { textSoFar } from "../timeline/body.ts";
import type { MessagePatch } from "../timeline/records.ts";
import { NO_WAITS } from "../timeline/waits.ts";
import { chatErrorPresentation } from "./errors/index.ts";
import { failedReply } from "./history-errors.ts";
import type { Change, Told } from "./live-frames-batch.ts";
import { someText } from "./wire-items.ts";

export function turnEnd(told: Told): Change {
  const { data, host, at } = told;
  const aborted = data["reason"] === "interrupt";
  const failed = data["reason"] === "error";
  const body = someText(data["final_text"]) ?? textSoFar(host);
  // Why it failed is told by a frame of its own, or only by the history. Without either it must not look whole.
  const isUnexplained = failed && body.trim() !== "" && host.agentStatus !== "error";
  return {
    turn: {
      agentStatus: failed ? "error" : "done",
      ...(aborted && { aborted }),
      ...(data["reason"] === "length" && { isCutOff: true }),
      ...ended(body, told),
      ...(isUnexplained && failedReply(chatErrorPresentation(), body)),
    },
    seal: { at, aborted: aborted || failed, text: true, tools: true },
  };
}

export function turnFailure(told: Told): Change {
  const { data, host, at } = told;
  const recoverable = typeof data["recoverable"] === "boolean" ? data["recoverable"] : undefined;
  const [message, reason] = [data["message"], data["reason"]].map(someText);
  const presentation = chatErrorPresentation(data["code"], message, recoverable, reason);
  const body = textSoFar(host);
  return {
    turn: { agentStatus: "error", ...ended(body, told), ...failedReply(presentation, body, recoverable) },
    seal: { at, aborted: true, text: true, tools: true },
  };
}

function ended(content: string, { at, atSource, reach }: Told): MessagePatch {
  return {
    content,
    historyBodyAuthority: content === "" ? undefined : { source: "live", ...reach },
    streamingContent: undefined,
    streamingFanoutSeq: undefined,
    willRetry: undefined,
    ...NO_WAITS,
    turnFinishedAt: at,
    turnFinishedAtSource: atSource,
  };
}
