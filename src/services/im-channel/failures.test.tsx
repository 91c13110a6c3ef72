import { expect, test } from "vitest";
import { withReference } from "./failures.ts";

const id = "0123456789abcdef0123456789ABCDEF";
test.each([
  [{ request_id: id }, true],
  [{ status_reason: `It broke. Reference ID: ${id}.` }, true],
  [{ status_reason: "It broke.", error_message: `reference id:${id}` }, true],
  [{ status_reason: `Reference ID: ${id}0` }, false],
  [{ status_reason: id }, false],
])("of a device's own words only the number of the failure is shown: %o", (told, isShown) => {
  const text = withReference("It failed.", told);
  expect([text.includes(id), text.includes("broke")]).toEqual([isShown, false]);
});
