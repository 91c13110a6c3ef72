import { DISPLAY_CONTENT_TYPES, TOOL_SOURCE_KINDS } from "#shared/chat-history.ts";
import { count, flag, mapped, oneOf, optional, or, record, text } from "#shared/readers.ts";

/** How a device wants a call to be shown, in live frames as in stored rows. */
const said = text(Infinity);

export const toolSource = record({
  kind: oneOf(...TOOL_SOURCE_KINDS),
  id: mapped(said, (id) => id || undefined),
  label: said,
});

export const displayArguments = record({ args_summary: optional(said), truncated: optional(flag) });

export const displayResult = record({
  summary: said,
  content_type: oneOf(...DISPLAY_CONTENT_TYPES),
  truncated: or(flag, false),
  bytes: optional(count),
});
