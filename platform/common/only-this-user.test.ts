import { execFile } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { onlyThisUser } from "./only-this-user.ts";

const NOBODY = 65_534;

test("a port answers the user's own programs, and no other account of the computer", async () => {
  let asked = 0;
  const server = createServer((request, response) => {
    asked++;
    request.pipe(response);
  });
  await new Promise<void>((listening) => onlyThisUser(server).listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const long = "x".repeat(300_000);
  for (const body of ["short", long]) {
    const answer = await fetch(address, { method: "POST", body });
    expect(await answer.text()).toBe(body);
  }
  expect(asked).toBe(2);
  // Only the system's owner can play somebody else.
  if (process.getuid?.() !== 0 || process.platform !== "linux") return;
  const script = `fetch("${address}").then((answer) => answer.text()).then(console.log, () => console.log("refused"))`;
  const { stdout } = await promisify(execFile)("node", ["-e", script], { uid: NOBODY, cwd: "/" });
  expect([stdout.trim(), asked]).toEqual(["refused", 2]);
});
