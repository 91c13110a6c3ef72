import { expect, test } from "vitest";
import { dividerReason, dividerReasonOfMessage } from "./divider-reason.ts";

test.each([
  ['{"reason":"context_long"}', "context_long"],
  ['{"reason":"manual","archived_session_id":"s"}', "manual"],
  ['{"reason":"tidy"}', "unknown"],
  ['{"reason":"toString"}', "unknown"],
  ['{"reason":null}', "unknown"],
  ['{"archived_session_id":"s"}', "unknown"],
  ['{"title":"Changed"}', undefined],
  ['["reason"]', undefined],
  ["7", undefined],
  ['{"reason":"modification_done","archived_ses', "modification_done"],
  ['{"archived_session_id":"mor', "unknown"],
  ['{"title":"Chan', undefined],
  ["", undefined],
])("the card %s divides for the reason %s", (body, reason) => {
  expect(dividerReason(body)).toBe(reason);
});

const card = '```morvane-card\n{"reason":"manual"}';
test.each([
  [`${card}\n\`\`\`\n`, "manual"],
  [card, "manual"],
  [`Look:\n${card}\n\`\`\``, undefined],
  [`${card}\n\`\`\`\nThat was it.`, undefined],
  [`${card}\n\`\`\`\n${card}\n\`\`\``, undefined],
  ["morvane-card", undefined],
])("a message with other words is no divider: %j", (text, reason) => {
  expect(dividerReasonOfMessage(text)).toBe(reason);
});
