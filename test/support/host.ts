import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { byteStream } from "#bridge/byte-stream.ts";
import { pageObject } from "#bridge/page-object.ts";
import { serveBridge } from "#main/bridge/serve.ts";
import { serveCredentials } from "#main/credentials/credentials.ts";
import { recordShell } from "#platform/recording/record-shell.ts";
import type { Secrets } from "#platform/services.ts";
import { credentialCalls } from "#shared/bridge/credential-calls.ts";
import type { PageFacts } from "#shared/bridge/kinds.ts";
import { networkCalls } from "#shared/bridge/network-calls.ts";
import { cloudsForPages } from "#shared/cloud-addresses.ts";

type Options = { folder?: string; secrets?: Secrets | undefined; settings?: Record<string, string> };

/** The host's own handlers over recorded windows. `open` answers the page object that a window's page gets. */
export function hostForTest({ folder = temporaryFolder(), settings = {}, ...options }: Options = {}) {
  const recorded = recordShell();
  const { shell } = recorded;
  const logged: string[] = [];
  const log = (level: string, message: string, detail?: unknown) =>
    void logged.push(`${level} ${message} ${detail instanceof Error ? detail.message : ""}`);
  const serve = serveBridge(shell, log);
  const secrets = "secrets" in options ? options.secrets : shell.native.secrets;
  serveCredentials(serve, { folder, settings, secrets, log });

  async function open(role: PageFacts["role"] = "main") {
    const window = shell.open({ role, address: "/index.html", start: {} });
    await new Promise<void>((resolve) => window.on("ready", resolve));
    const { port } = recorded.pageOf(window);
    const facts: PageFacts = {
      role,
      platform: "linux",
      nativeWindowControls: false,
      onboardingShadow: false,
      clouds: cloudsForPages(settings),
    };
    return pageObject([credentialCalls, networkCalls], facts, port, byteStream(port));
  }
  return { folder, logged, open };
}

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "host-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
