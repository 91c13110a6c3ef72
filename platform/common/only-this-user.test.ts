import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { strangerHears } from "#test/support/stranger.ts";
import { onlyThisUser } from "./only-this-user.ts";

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
  expect([await strangerHears(address), asked]).toEqual(["refused", 2]);
});
