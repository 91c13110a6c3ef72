import { expect, onTestFinished, test, vi } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { keepRecording } from "./recordings.ts";

/** As much of the browser's database as keeping something needs. */
function databaseForTest() {
  const put = vi.fn((_entry: { id: string }) => ({ result: "" }));
  const settling = (type: string, more: object) => {
    const work = Object.assign(new EventTarget(), more);
    queueMicrotask(() => work.dispatchEvent(new Event(type)));
    return work;
  };
  const transaction = () => settling("complete", { objectStore: () => ({ put }) });
  const result = Object.assign(new EventTarget(), { transaction });
  vi.stubGlobal("indexedDB", { open: () => settling("success", { result }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  return () => put.mock.calls.map(([{ id }]) => id.split(" ")[1]);
}

test("what the microphone still brings after a sign-out stays nowhere on this computer", async () => {
  await chatForTest();
  const kept = databaseForTest();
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
