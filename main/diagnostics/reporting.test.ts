import { expect, test } from "vitest";
import { Reporting } from "./reporting.ts";

function reportingForTest() {
  const sent: Record<string, unknown>[] = [];
  const clock = { now: 1000 };
  const chance = { next: 0 };
  const reporting = new Reporting({
    version: "1.0.0",
    pages: () => "1.0.1",
    tags: {},
    contexts: () => ({}),
    ownFrames: () => (frames) => frames,
    send: (event) => void sent.push(event),
    onConsent: () => {},
    now: () => clock.now,
    random: () => chance.next,
  });
  const fail = (message: string, at?: number) =>
    reporting.report(
      { id: "1", errors: [{ type: "Error", message, frames: [] }], ...(at !== undefined && { at }) },
      "main",
    );
  return { reporting, sent, clock, chance, fail };
}
const robin = { accountId: "robin", edition: "global", accountRegion: "global" } as const;

test("only what happens while the user agrees leaves, and what repeats leaves once", () => {
  const { reporting, sent, clock, fail } = reportingForTest();
  fail("before");
  expect(reporting.setConsent(true, robin)).toEqual({ enabled: true, revision: 1 });
  expect(reporting.setConsent(true, { ...robin }).revision).toBe(1);
  fail("earlier", 999);
  fail("a");
  fail("a");
  fail("b");
  expect(sent).toHaveLength(2);
  expect(sent[0]).toMatchObject({ user: { id: "robin" }, release: "morvane-desktop-renderer@1.0.1" });
  clock.now += 10 * 60_000;
  fail("a");
  expect(sent).toHaveLength(3);
  reporting.setConsent(false, robin);
  fail("c");
  clock.now += 1;
  reporting.setConsent(true, robin);
  fail("d", clock.now - 1);
  expect(sent).toHaveLength(3);
  expect(reporting.consent).toEqual({ enabled: true, revision: 3 });
});

test("another account doesn't tell what happened to the one before", () => {
  const { reporting, sent, clock, fail } = reportingForTest();
  reporting.setConsent(true, robin);
  clock.now = 2000;
  reporting.setConsent(true, { ...robin, accountId: "anna" });
  fail("a", 1500);
  expect(sent).toEqual([]);
});

test("one in five of what pages have timed is told, if all of it happened while the user agreed", () => {
  const { reporting, sent, clock, chance } = reportingForTest();
  const ready = (durationMs: number) =>
    reporting.timed({ operation: "page_ready", durationMs, attributes: { page: "photos" } }, "main");
  ready(10);
  reporting.setConsent(true, robin);
  clock.now = 2000;
  ready(1001);
  chance.next = 0.2;
  ready(300);
  expect(sent).toEqual([]);
  chance.next = 0.19;
  ready(300);
  expect(sent).toMatchObject([
    { type: "transaction", transaction: "page_ready", start_timestamp: 1.7, timestamp: 2, tags: { page: "photos" } },
  ]);
});
