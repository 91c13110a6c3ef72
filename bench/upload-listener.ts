import { fork } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { SidecarManager } from "#main/transfer-tasks/sidecar-manager.ts";
import { sidecarProgram } from "#main/transfer-tasks/sidecar-program.ts";
import type { Scope } from "#shared/scope.ts";
import { isTerminal, SIDECAR_STATUS, sidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";

const here = fileURLToPath(import.meta.url);

/** Takes uploads and forgets them: what is measured is the side that sends. */
if (process.argv[1] === here) {
  const server = createServer((request, response) => {
    const query = new URL(request.url ?? "", "http://x").searchParams;
    let received = Number(query.get("offset"));
    request.on("data", (chunk: Buffer) => (received += chunk.length));
    request.on("end", () => {
      const isWhole = String(received) === query.get("size");
      const data = { received, ...(isWhole && { path: `/${query.get("rel")}`, size: received }) };
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify({ code: 200, data }));
    });
  });
  process.on("disconnect", () => process.exit());
  server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
}

/** A folder for files, the listener in a process of its own, and what uploads a file or folder there. */
export async function startUploads(scope: Scope) {
  const folder = mkdtempSync(join(tmpdir(), "bench-uploads-"));
  scope.add(() => rmSync(folder, { recursive: true, force: true }));
  const listener = fork(here);
  scope.add(() => listener.kill());
  const port = await new Promise<number>((resolve) => listener.once("message", (port) => resolve(port as number)));
  const origin = `http://127.0.0.1:${port}`;
  const manager = new SidecarManager({ folder, program: sidecarProgram });
  scope.add(() => void manager.shutdown());
  await manager.start();
  const route = { deviceSn: "BENCH", origin, apiPrefix: "" };
  const upload = (path: string) =>
    new Promise<void>((resolve, reject) => {
      manager.hooks.onTaskUpdated = (task) => {
        const { status, errorCode } = sidecarTaskView(task)!;
        if (isTerminal(status)) (status === SIDECAR_STATUS.Finish ? resolve : reject)(errorCode as unknown as void);
      };
      manager.call("upload.enqueue", { targetPath: "/", sources: [path], route, authToken: "token" }).catch(reject);
    });
  return { folder, origin, upload };
}
