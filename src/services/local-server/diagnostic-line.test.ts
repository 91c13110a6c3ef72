import { afterEach, expect, test } from "vitest";
import { sanitizeClientLogData } from "#src/services/client-log/entries.ts";
import { setClientLogScope, takeLoggedLines } from "#src/services/client-log/index.ts";
import { beginRequestLine } from "./diagnostic-line.ts";
import { LocalServerError } from "./errors.ts";

afterEach(() => setClientLogScope(undefined));

test.each([
  [62_002, "62002"],
  ["DRAINING", "DRAINING"],
])("the log of a failed request keeps the device's code %s", (code, kept) => {
  setClientLogScope({ ownerId: "1", deviceSn: "a" });
  beginRequestLine("GET", "/api/v1/apps")({ error: new LocalServerError(code, "The disk of 10.0.0.1 is full") });
  const [line] = takeLoggedLines();
  expect(sanitizeClientLogData(line!.data)).toMatchObject({ method: "GET", success: false, error_code: kept });
});
