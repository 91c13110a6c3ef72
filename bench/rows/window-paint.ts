import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "#platform/find-browser.ts";
import type { Scope } from "#shared/scope.ts";
import { serve } from "#sim/http/serve.ts";
import { startDesk } from "#test/shell/desk.ts";
import type { Row } from "../row.ts";

const page = `<!doctype html><title>Empty</title><body>
  <script>requestAnimationFrame(() => requestAnimationFrame(() => fetch("/painted")));</script>`;
const html = { "content-type": "text/html" };

/** From nothing to the first painted window of the application. */
async function ours(): Promise<number> {
  const painted = Promise.withResolvers<void>();
  const begun = performance.now();
  await using desk = await startDesk();
  desk.shell.serve("/empty.html", () => new Response(page, { headers: html }));
  desk.shell.serve("/painted", () => {
    painted.resolve();
    return new Response("");
  });
  void desk.open({ address: "/empty.html" });
  await painted.promise;
  return performance.now() - begun;
}

/** The same page in a window that the browser opens by itself. */
async function plainWindow(scope: Scope): Promise<() => Promise<number>> {
  let painted = Promise.withResolvers<void>();
  const server = await serve({
    async answer({ path }) {
      if (path === "/painted") painted.resolve();
      return { status: 200, headers: html, bytes: page };
    },
  });
  scope.add(() => void server.close());
  return async () => {
    painted = Promise.withResolvers();
    const profile = mkdtempSync(join(tmpdir(), "plain-"));
    const begun = performance.now();
    const options = ["--headless", "--no-first-run", "--no-sandbox", `--user-data-dir=${profile}`];
    const browser = spawn(findBrowser() ?? "", [...options, `--app=${server.url}/`], { stdio: "ignore" });
    await painted.promise;
    const took = performance.now() - begun;
    const ended = new Promise((resolve) => browser.once("close", resolve));
    browser.kill();
    await ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    return took;
  };
}

export default {
  name: "From start to a painted, empty window",
  unit: "ms",
  reference: "the browser's --app window",
  goal: { ratio: 1.3 },
  rounds: 12,
  prepare: async (scope) => ({ ours, reference: await plainWindow(scope) }),
} satisfies Row;
