import { browserTakeoverActionFromToolResult } from "../timeline/card-from-wire.ts";
import { findRow, rowsOf } from "../timeline/host-rows.ts";
import { endOf } from "../timeline/live-rows.ts";
import type { ToolActivity, ToolRecord } from "../timeline/records.ts";
import type { Change, Told } from "./live-frames-batch.ts";
import { liveDisplayResult, refusalOfService } from "./tool-display.ts";
import { someText, statusOfResult, validItemId, validItemIndex } from "./wire-items.ts";

/** A result changes the row of its call. Without that row there is nothing to show it on. */
export function toolEnd({ data, host, turnId, at, reach }: Told): Change | undefined {
  const callId = someText(data["call_id"]);
  if (!callId) return undefined;
  const place = {
    ...(validItemId(data["item_id"]) && { itemId: data["item_id"] }),
    ...(validItemIndex(data["index"]) && { index: data["index"] }),
  };
  const tool = { name: "", status: "running" };
  const probe: ToolActivity = { kind: "tool", id: callId, callId, ...(turnId && { turnId }), ...place, tool };
  const rows = rowsOf(host);
  const row = rows[findRow(rows, probe, { strictItemIdentity: true })] ?? rows[findRow(rows, probe)];
  if (row?.kind !== "tool") return undefined;
  const uiHint = browserTakeoverActionFromToolResult(data["output"]);
  return {
    turn: { willRetry: undefined, ...(uiHint && { uiHint }) },
    items: [{ ...row, ...reach, tool: finishedTool(row.tool, data, at) }],
  };
}

function finishedTool(tool: ToolRecord, data: Told["data"], at: number): ToolRecord {
  const [detail, provider, errorCode] = [data["detail"], data["provider"], data["error_code"]].map(someText);
  const connectorError = refusalOfService(data["connector_error"]);
  const display = liveDisplayResult(data["display"]);
  const result = {
    ...(connectorError !== undefined && { connectorError }),
    ...(errorCode && { errorCode }),
    ...(display && { displayResult: display }),
  };
  return {
    ...tool,
    status: someText(data["status"]) ?? statusOfResult(result),
    ...endOf(tool.startedAt, at),
    ...(detail && { detail }),
    ...(typeof data["output"] === "string" && { output: data["output"] }),
    ...(provider && { provider }),
    ...result,
  };
}
