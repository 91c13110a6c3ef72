import { expect, test } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { databaseForTest } from "#test/support/kept-database.ts";
import { keepRecording } from "./recordings.ts";

test("what the microphone still brings after a sign-out stays nowhere on this computer", async () => {
  await chatForTest();
  const database = databaseForTest();
  const kept = () => [...database.keys()].map((id) => id.split(" ")[1]);
  const { add } = keepRecording("a");
  add(new Blob(["Buy"]));
  await expect.poll(kept).toEqual(["0"]);
  const { userInfo } = useAuthStore.getState();
  useAuthStore.setState({ userInfo: null });
  add(new Blob(["milk"]));
  useAuthStore.setState({ userInfo });
  add(new Blob(["bread"]));
  await expect.poll(() => kept().at(-1)).toBe("2");
  expect(kept()).toEqual(["0", "2"]);
});
