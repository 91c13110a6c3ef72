import { DISPLAY_CONTENT_TYPES, TOOL_SOURCE_KINDS } from "#shared/chat-history.ts";
import { count, flag, isOneOf, mapped, optional, or, record, text, type Reader } from "#shared/readers.ts";

/** How a device wants a call to be shown. What it says while the call runs counts also in words of a newer device. */
const said = text(Infinity);

export const liveToolSource = record({
  kind: said,
  id: mapped(said, (id) => id || undefined),
  label: said,
});
export const toolSource = mapped(liveToolSource, (source) =>
  isOneOf(TOOL_SOURCE_KINDS, source.kind) ? source : undefined,
);

/** Why a service refused. Devices also say in several ways that none did. */
export const refusalOfService: Reader<unknown> = (value) =>
  value && (typeof value !== "object" || Object.keys(value).length > 0) ? value : undefined;

export const displayArguments = record({ args_summary: optional(said), truncated: optional(flag) });

export const liveDisplayResult = record({
  summary: said,
  content_type: optional(said),
  truncated: or(flag, false),
  bytes: optional(count),
});
export const displayResult = mapped(liveDisplayResult, (result) =>
  isOneOf(DISPLAY_CONTENT_TYPES, result.content_type) ? result : undefined,
);
