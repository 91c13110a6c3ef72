import { createServer } from "node:net";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { secretsOfKeyStore } from "./secrets.ts";

afterEach(() => void vi.unstubAllEnvs());

test.runIf(process.platform === "linux")("a key store that never answers isn't waited for without end", async () => {
  const path = join(temporaryFolder(), "bus");
  await using bus = createServer((socket) => void socket.resume());
  await new Promise<void>((resolve) => bus.listen(path, resolve));
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${path}`);
  const logged: string[] = [];
  expect(await secretsOfKeyStore("Test", (_, message) => logged.push(message), 700)).toBeUndefined();
  expect(logged).toEqual([expect.stringContaining("doesn't answer")]);
});
