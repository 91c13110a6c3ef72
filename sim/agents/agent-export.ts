#!/usr/bin/env node
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { zipOf } from "../zip.ts";

/** Stands in for the program that packs a whole agent of this computer. It takes the sessions, and no settings. */

const HOMES = {
  codex: { name: "Codex", path: process.env["CODEX_HOME"] ?? join(homedir(), ".codex"), sessions: "sessions" },
  claude_code: {
    name: "Claude Code",
    path: process.env["CLAUDE_CONFIG_DIR"] ?? join(homedir(), ".claude"),
    sessions: "projects",
  },
};
const MOST_BYTES = 64 * 1024 * 1024;

const { values } = parseArgs({
  options: {
    list: { type: "boolean" },
    agent: { type: "string" },
    output: { type: "string" },
    source: { type: "string" },
    home: { type: "string" },
  },
});
const sessionsIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".jsonl"));
const found = Object.entries(HOMES).filter(([, { path, sessions }]) => {
  const folder = join(path, sessions);
  return existsSync(folder) && sessionsIn(folder).length > 0;
});

if (values.list) process.stdout.write(JSON.stringify(found.map(([id, { name }]) => ({ id, name, source: id }))));
else {
  const [, agent] = found.find(([id]) => id === values.agent) ?? [];
  if (!agent || !values.output) {
    process.stderr.write("no such agent\n");
    process.exit(2);
  }
  const folder = join(agent.path, agent.sessions);
  let room = MOST_BYTES;
  const files = sessionsIn(folder).filter((name) => {
    const { size } = statSync(join(folder, name));
    if (size > room) return false;
    room -= size;
    return true;
  });
  writeFileSync(values.output, zipOf(files.map((name) => ({ name, content: readFileSync(join(folder, name)) }))));
  const counts = { sessions: files.length, memory_records: 0, mcp_servers: 0 };
  process.stdout.write(JSON.stringify({ agent_name: agent.name, ...counts }));
}
