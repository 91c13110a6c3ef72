import { homedir } from "node:os";
import { expect, test } from "vitest";
import { createLog } from "./log.ts";
import { addressWithoutContent } from "./address-without-content.ts";

test.each([
  ["a header", "sent Authorization: Bearer abc.def-1", "abc.def"],
  ["a web token", `got eyJhbGciOi.eyJzdWIi.c2ln in`, "c2ln"],
  ["JSON", JSON.stringify({ access_token: "s3,cr3t", name: "plan" }), "cr3t"],
  ["JSON in JSON", JSON.stringify({ body: JSON.stringify({ refreshToken: "s3 cr3t" }) }), "cr3t"],
  ["an address", "GET https://user:s3cr3t@host/cb?code=s3cr3t&x=1", "s3cr3t"],
  ["a mail address", "signed in as ada.lovelace@post.example", "lovelace"],
  ["the home folder", `opened ${homedir()}/plans`, homedir()],
])("%s leaves no secret in the log", (_, message, secret) => {
  const lines: string[] = [];
  const log = createLog((line) => lines.push(line));
  log("info", `[test] ${message}`);
  log("error", "[test] failed", new Error(message));
  log("error", "[test] failed", { message });
  expect(lines).toHaveLength(3);
  expect(lines.join("")).toContain("[test]");
  expect(lines.join("")).not.toContain(secret);
});

test.each([
  ["https://u:p@host.example/a/b?x=1&y=2&x=3#frag", "https://host.example/a/b?x&y"],
  ["otpauth://totp/ada?secret=ABC", "otpauth://totp/ada?secret"],
  ["javascript:alert('x')", "javascript:"],
  ["not an address", "(no address)"],
])("an address is logged without its content: %s", (address, expected) => {
  expect(addressWithoutContent(address)).toBe(expected);
});
