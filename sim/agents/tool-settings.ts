#!/usr/bin/env node
import { existsSync, readFileSync, writeFileSync } from "node:fs";

/**
 * Stands in for the programs by which agents change their tool servers: `tool-settings.ts SETTINGS mcp …`. A file
 * beside the settings, named like them with ".refuses", makes it refuse to add what holds its text.
 */

type Settings = { mcpServers?: Record<string, unknown> };

const [path = "", , action, ...rest] = process.argv.slice(2);
const [name = "", entry = "{}"] = rest.filter((word, at) => word !== "--scope" && rest[at - 1] !== "--scope");
const settings = (existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : {}) as Settings;
const servers = { ...settings.mcpServers };

const refuse = (reason: string) => {
  process.stderr.write(`${reason}\n`);
  process.exit(1);
};

if (action === "remove") {
  if (!(name in servers)) refuse(`No MCP server found with name: "${name}"`);
  delete servers[name];
} else {
  const refused = existsSync(`${path}.refuses`) ? readFileSync(`${path}.refuses`, "utf8") : undefined;
  if (refused !== undefined && entry.includes(refused)) refuse("the settings are locked");
  servers[name] = JSON.parse(entry);
}
writeFileSync(path, JSON.stringify({ ...settings, mcpServers: servers }, null, 2));
