import { spawn } from "node:child_process";
import { isRecord, readJson } from "#shared/readers.ts";
import { commandInterpreterInvocation } from "../outside-programs/command-interpreter.ts";
import { killTree } from "../outside-programs/run-program.ts";

const ANSWER_MS = 10_000;
const HELLO = {
  jsonrpc: "2.0",
  id: 1,
  method: "initialize",
  params: { protocolVersion: "2025-06-18", capabilities: {}, clientInfo: { name: "morvane-tolv", version: "1" } },
};

/** Whether the tool server really speaks. Answers what is wrong with it. */
export function handshake(path: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const { file, args, isVerbatim } = commandInterpreterInvocation(path, ["mcp"]);
    const child = spawn(file, args, {
      stdio: ["pipe", "pipe", "ignore"],
      detached: process.platform !== "win32",
      windowsHide: true,
      windowsVerbatimArguments: isVerbatim,
    });
    const settle = (reason?: string) => {
      clearTimeout(timer);
      killTree(child);
      resolve(reason);
    };
    const timer = setTimeout(() => settle("no answer"), ANSWER_MS);
    let text = "";
    child.on("error", (error) => settle((error as NodeJS.ErrnoException).code ?? error.message));
    child.on("exit", (code) => settle(`ended with ${code}`));
    child.stdin.on("error", () => {});
    child.stdout.on("data", (piece: Buffer) => {
      text = (text + piece.toString("utf8")).slice(-65_536);
      for (const line of text.split("\n").slice(0, -1)) {
        const answer = readJson(line, (value) => (isRecord(value) && value["id"] === 1 ? value : undefined));
        if (answer) settle(isRecord(answer["result"]) ? undefined : "it refuses to speak");
      }
    });
    child.stdin.write(`${JSON.stringify(HELLO)}\n`);
  });
}
