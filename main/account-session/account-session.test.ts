import { expect, test } from "vitest";
import { hostForTest } from "#test/support/host.ts";

test("what one user has given to a page isn't there for the next one", async () => {
  const { host, open } = hostForTest();
  const page = await open();
  const [window] = host.shell.windows;
  const is = (ownerId: string, sessionEpoch: number) =>
    page.accountSession?.is?.({ state: "active", ownerId, sessionEpoch });
  is("ada", 4);
  host.given.give(window!, ["/home/ada/tax"]);
  // Her session has ended by itself, and she has signed in again.
  is("ada", 5);
  const seen = [host.given.has(window!, "/home/ada/tax/2026.pdf")];
  is("bob", 6);
  expect([...seen, host.given.has(window!, "/home/ada/tax/2026.pdf")]).toEqual([true, false]);
});

test("work of an account ends at the moment in which its session does", async () => {
  const { host, open } = hostForTest();
  const { account } = host;
  const page = await open();
  const ended: string[] = [];
  expect([account.session.state, account.captureDesktopAccountScope()]).toEqual(["unknown", undefined]);

  const is = (ownerId: string | undefined, sessionEpoch: number) =>
    page.accountSession?.is?.(
      ownerId === undefined ? { state: "signed-out", sessionEpoch } : { state: "active", ownerId, sessionEpoch },
    );
  expect(is("ada", 4)).toBe(4);
  const scope = account.captureDesktopAccountScope();
  scope?.subscribe(() => {
    throw new Error("keeps nobody else from hearing");
  });
  scope?.subscribe(() => void ended.push(`${scope.ownerId} ${scope.isCurrent()}`));
  const off = scope?.subscribe(() => void ended.push("never"));
  off?.();

  // A reload tells the same again, a page without its storage an older one.
  expect([is("ada", 4), is("bob", 3), is(undefined, 0)]).toEqual([4, 4, 4]);
  expect(account.currentDesktopNotificationSession()).toEqual({ state: "active", ownerId: "ada", sessionEpoch: 4 });
  expect(ended).toEqual([]);

  // The same account in its next session is another session.
  expect(is("ada", 5)).toBe(5);
  expect(ended).toEqual(["ada false"]);
  scope?.subscribe(() => void ended.push("late"));
  expect(ended).toEqual(["ada false", "late"]);
  is(undefined, 6);
  expect(account.captureDesktopAccountScope()).toBeUndefined();

  const preview = await open("preview");
  expect(preview.accountSession).toBeUndefined();
});
