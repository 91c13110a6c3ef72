import { expect, test } from "vitest";
import { privateComputerPath } from "./private-paths.ts";

test.each([
  ["/home/mia/.ssh/known_hosts", true],
  ["/home/mia/.ssh.txt", false],
  ["/home/mia/Documents/taxes.pdf", false],
  [String.raw`C:\Users\Mia\AppData\Local\Google\Chrome\User Data\x`, true],
  ["/Users/mia/Library/Application Support/com.tencent.xin/a", true],
  ["/Users/mia/Library/Group Containers/5A4RE.WeChat/b", true],
  ["/Users/mia/Library/Application Support/Notes/b", false],
  ["/srv/site/.env.local", true],
  ["/srv/site/environment", false],
  ["/srv/site/server.PEM", true],
  ["/data/own/roots.json", true],
  ["/data/owner/roots.json", false],
])("%s is private: %s", (path, expected) => {
  expect(privateComputerPath(path, "/data/own")).toBe(expected);
});
