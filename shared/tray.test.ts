import { expect, test } from "vitest";
import { agentNavigationTarget } from "./agent-session.ts";
import { readTraySnapshot, TRAY_LIST_LIMIT, type TraySession } from "./tray.ts";

const session = (sessionId: string, more: object = {}) => ({
  agentId: "main",
  sessionId,
  title: "T",
  agentName: "A",
  updatedAt: 5,
  ...more,
});
const kept = (sessionId: string, status: TraySession["status"], more: object = {}) => ({
  ...session(sessionId),
  status,
  ...more,
});
const signedIn = (more: object) =>
  readTraySnapshot({ locale: "de", signedIn: true, applicationMenuReady: true, ...more });
const signedOut = { signedIn: false, running: [], recent: [], applicationMenuReady: false };

test.each<[string, unknown, unknown]>([
  ["no record", "x", { locale: "en", ...signedOut }],
  [
    "signed in only in words",
    { locale: "de", signedIn: "true", running: [session("a")] },
    { locale: "de", ...signedOut },
  ],
  ["an endless locale", { locale: "x".repeat(65) }, { locale: "en", ...signedOut }],
])("%s gives an empty menu", (_, value, expected) => expect(readTraySnapshot(value)).toEqual(expected));

test("what is running isn't recent, and repeated or damaged rows are left out", () => {
  const running = [
    session("a"),
    session("a"),
    session(""),
    session("a\u202e"),
    null,
    session("a", { agentId: "second" }),
  ];
  const { recent, ...rest } = signedIn({ running, recent: [session("a"), session("b", { updatedAt: -1 })] })!;
  expect([rest.running, recent]).toEqual([
    [kept("a", "running"), kept("a", "running", { agentId: "second" })],
    [kept("b", "recent", { updatedAt: 0 })],
  ]);
});

test("lists end at their limit, and not everything of an endless one is looked at", () => {
  const many = Array.from({ length: 3 * TRAY_LIST_LIMIT }, (_, n) => session(String(n)));
  const damaged = many.map((row, n) => (n < 2 * TRAY_LIST_LIMIT - 1 ? {} : row));
  const lengths = ({ running, recent }: NonNullable<ReturnType<typeof signedIn>>) => [running.length, recent.length];
  expect(lengths(signedIn({ running: damaged, recent: many })!)).toEqual([1, TRAY_LIST_LIMIT - 0]);
});

test.each([
  [" two\n\tlines ", "two lines"],
  ["\u0000 \u0085", "新任务"],
  [7, "新任务"],
  ["😀".repeat(60), "😀".repeat(60)],
  ["😀".repeat(61), `${"😀".repeat(59)}…`],
])("a title of %j", (title, shown) =>
  expect(signedIn({ running: [session("a", { title })] })?.running[0]?.title).toBe(shown),
);

test.each([
  [{ agentId: "a", conversationId: " c ", turnId: "t" }, true],
  [{ agentId: "a", conversationId: "c", turnId: "t".repeat(513) }, false],
  [{ agentId: "a", conversationId: "c\u202e", turnId: "t" }, false],
  [{ agentId: " ", conversationId: "c", turnId: "t" }, false],
])("a turn to show: %j", (target, isOne) => expect(agentNavigationTarget(target)).toEqual(isOne ? target : undefined));
