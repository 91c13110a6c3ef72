import { expect, test } from "vitest";
import { isRenderableInboundImage, normalizeDeviceRelativeUrl } from "./inbound-media.ts";

const picture = (bytes: number) => `data:image/png;base64,${Buffer.alloc(bytes).toString("base64")}`;

test("pictures up to 5 MiB that came along are shown, nothing else", () => {
  for (const shown of [picture(5_242_880), ` ${picture(3)} `]) expect(isRenderableInboundImage(shown)).toBe(true);
  for (const refused of [
    picture(5_242_881),
    picture(0),
    `${picture(3)}=`,
    "data:image/svg+xml;base64,AAAA",
    "data:text/html;base64,AAAA",
    "https://example.org/a.png",
  ]) {
    expect(isRenderableInboundImage(refused)).toBe(false);
  }
});

test.each([
  [" /api/v1/file/view?path=%2Fa%20b&t=1:2 ", "/api/v1/file/view?path=%2Fa%20b&t=1:2"],
  ["https://example.org/a", undefined],
  ["//example.org/a", undefined],
  ["/\\example.org/a", undefined],
  ["/\t/example.org/a", undefined],
  ["/javascript:alert(1)", undefined],
  ["a", undefined],
  [`/${"a".repeat(4096)}`, undefined],
  [7, undefined],
])("device address %j", (value, expected) => {
  expect(normalizeDeviceRelativeUrl(value)).toBe(expected);
});
