import { createServer } from "node:net";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { secretsOfKeyStore } from "./secrets.ts";

afterEach(() => void vi.unstubAllEnvs());

test.runIf(process.platform === "linux")("a key store that never answers holds up nobody for ever", async () => {
  const path = join(temporaryFolder(), "bus");
  const asked = Promise.withResolvers<void>();
  await using bus = createServer((socket) => {
    asked.resolve();
    socket.resume();
  });
  await new Promise<void>((resolve) => bus.listen(path, resolve));
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${path}`);
  const logged: string[] = [];
  const secrets = secretsOfKeyStore("Test", (_, message) => logged.push(message), 2000);
  // Meanwhile this process goes on.
  await asked.promise;
  expect(await secrets).toBeUndefined();
  expect(logged).toEqual([expect.stringContaining("doesn't answer")]);
});
