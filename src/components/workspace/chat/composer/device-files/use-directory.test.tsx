import { expect, onTestFinished, test } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { changeLanguage } from "#src/i18n/index.ts";
import { inOrder } from "./use-directory.ts";

test("the names in a folder stand in the order of the interface's language, whatever the system speaks", async () => {
  onTestFinished(async () => {
    await changeLanguage("en");
  });
  await changeLanguage("zh-CN");
  const items = ["照片", "第10章", "我的文档", "第2章", "阿里"].map((filename) => ({ filename }) as NasFileItem);
  expect(inOrder(items).map(({ filename }) => filename)).toEqual(["阿里", "第2章", "第10章", "我的文档", "照片"]);
});
