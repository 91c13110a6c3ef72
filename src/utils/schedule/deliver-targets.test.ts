import { expect, test } from "vitest";
import { buildDeliveryOptions } from "./deliver-targets.ts";

test("a messenger is offered once, whichever of its names the device has for it", () => {
  const channels = [{ kind: "weixin", enabled: true }, { kind: "telegram", enabled: false }, { kind: "fax" }];
  const told = (selected: string[]) =>
    buildDeliveryOptions(channels, selected).map(({ token, kind, available }) => [token, kind, available]);
  const [conversation, telegram] = [
    ["origin", "conversation", true],
    ["channel:telegram", "telegram", false],
  ];
  expect(told([])).toEqual([conversation, ["channel:weixin", "wechat", true], telegram]);
  expect(told(["channel:wechat"])).toEqual([conversation, ["channel:wechat", "wechat", true], telegram]);
});
