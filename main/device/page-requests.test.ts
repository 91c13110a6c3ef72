import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { Scope } from "#shared/scope.ts";
import { PageRequests } from "./page-requests.ts";

test("when a page goes, what it reads ends, and the application's end waits for what it still writes", async () => {
  const requests = new PageRequests();
  const page = { life: new Scope() };
  const begin = (method: string) => {
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const result = requests.run(page, { requestId: method, method }, (cancelled) => {
      cancelled.addEventListener("abort", () => reject(cancelled.reason as Error));
      return promise;
    });
    return { result, resolve };
  };
  const [read, write] = [begin("GET"), begin("POST")];
  let isWritten = false;
  const written = requests.written().then(() => (isWritten = true));
  page.life.end();
  await expect(read.result).rejects.toThrow("cancelled");
  await setImmediate();
  expect(isWritten).toBe(false);
  write.resolve("kept");
  expect([await write.result, await written]).toEqual(["kept", true]);
});
