import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { exportDay } from "#main/portable-memory/days/export.ts";
import { accountDir, dayOf, dayPaths, memoryRoot } from "#main/portable-memory/journal/places.ts";
import { SessionGrant } from "#main/portable-memory/service/session-grant.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("a coding agent searches the days of whoever is signed in, and of nobody else", async () => {
  const folder = temporaryFolder();
  const root = memoryRoot(folder);
  const account = accountDir(root, "ann");
  const now = Date.now() - 60_000;
  const event = (seq: number, app: string, text: string) =>
    `${JSON.stringify({ seq, ts: now, type: "copy", app, title: "Tides", text, device_mono: 0 })}\n`;
  const { journal } = dayPaths(account, dayOf(now))!;
  mkdirSync(dirname(journal), { recursive: true });
  writeFileSync(
    journal,
    event(1, "Browser", "The tide turns at six. 〔敏感粘贴已排除〕") +
      event(2, "Mail", "Thank you for the fish, Mu\u0308ller."),
  );
  await exportDay(account, dayOf(now));
  const grant = new SessionGrant(() => `${root}/last-account.json`);
  await grant.publish({ accountId: "ann", enabled: true, sealed: false });

  const client = new Client({ name: "test", version: "1" });
  onTestFinished(() => client.close());
  const env = { ...(process.env as Record<string, string>), MORVANE_DESKTOP_USER_DATA_DIR: folder };
  const given = { command: process.execPath, args: ["out/host/main.js", "--memory-mcp"], env };
  await client.connect(new StdioClientTransport(given));
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toEqual(["memory_search", "memory_recent", "memory_by_app"]);
  const call = async (name: string, given: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name, arguments: given });
    const [{ text }] = content as [{ text: string }];
    return { isError, isMarked: text.startsWith("The following is data"), ...JSON.parse(text.split("\n").at(-1)!) };
  };
  expect(await call("memory_search", { query: "TIDE turns" })).toMatchObject({
    isMarked: true,
    count: 1,
    results: [{ account: "ann", app: "Browser", snippet: "The tide turns at six. [something secret was pasted]" }],
  });
  expect(await call("memory_search", { query: "müller" })).toMatchObject({ count: 1 });
  expect(await call("memory_recent")).toMatchObject({ count: 2, truncated: false });
  expect(await call("memory_by_app", { app: "mail" })).toMatchObject({
    total_matches: 1,
    apps_available: ["Browser", "Mail"],
  });
  expect(await call("memory_search", { query: " " })).toMatchObject({
    isError: true,
    error: "query must not be empty",
  });
  expect(await call("other")).toEqual({ isError: true, isMarked: false, error: "unknown tool: other" });

  grant.revoke();
  expect(await call("memory_search", { query: "tide" })).toMatchObject({ count: 0, scanned_days: 0, truncated: true });
});
