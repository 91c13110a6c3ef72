#!/usr/bin/env node
import { createInterface } from "node:readline";

/** Speaks like a tool server, and has no tools. */

const ANSWERS: Readonly<Record<string, object>> = {
  initialize: {
    protocolVersion: "2025-06-18",
    capabilities: { tools: {} },
    serverInfo: { name: "quarn", version: "0" },
  },
  "tools/list": { tools: [] },
  ping: {},
};

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method } = JSON.parse(line) as { id?: number; method: string };
  const result = ANSWERS[method];
  const answer = result ? { result } : { error: { code: -32_601, message: "unknown method" } };
  if (id !== undefined) process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...answer })}\n`);
}
