import { expect, onTestFinished, test } from "vitest";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { databaseForTest } from "#test/support/kept-database.ts";
import { useChatStore } from "../store.ts";
import { WINDOW } from "./open-windows.ts";
import { keepUploads } from "./uploads.ts";

test("files that another account was sending stay its own", async () => {
  await chatForTest();
  const entry = (id: string, owner: string) => ({ id, owner, composer: "c", window: WINDOW, attachment: { name: id } });
  databaseForTest([entry("mine", "ada"), entry("theirs", "bob")]);
  onTestFinished(keepUploads("ada"));
  const taken = () => useChatStore.getState().composerAttachmentsByKey["c"]?.map(({ name }) => name);
  await expect.poll(taken).toEqual(["mine"]);
});
