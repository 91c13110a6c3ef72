import { expect, test } from "vitest";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { isNamedAfter } from "./take-back.ts";

test("no app with another name goes for the one whose import was called off", () => {
  const names = ["shopping", "shopping-2", "shopping-list", "shoppings", "my-shopping"];
  const own = names.filter((name) => isNamedAfter("shopping", { name } as DeviceApp));
  expect(own).toEqual(["shopping", "shopping-2"]);
});
