import { expect, test } from "vitest";
import { standInFor } from "./outside-stand-in.ts";

const standIn = "http://127.0.0.1:9/sim/outside#slack.com,.slack.com,tg:";
const played = (address: string) => `http://127.0.0.1:9/sim/outside?${new URLSearchParams({ address }).toString()}`;

test.each([
  ["https://slack.com/oauth?a=1&b=2", true],
  ["https://team.slack.com/", true],
  ["tg://resolve?domain=a", true],
  ["https://notslack.com/", false],
  ["https://slack.com.example/", false],
  ["mailto:a@slack.com", false],
  ["nothing", false],
])("%s is played: %s", (address, isPlayed) => {
  expect(standInFor(address, standIn)).toBe(isPlayed ? played(address) : address);
  expect(standInFor(address, undefined)).toBe(address);
});
