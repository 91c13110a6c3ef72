import { expect, test } from "vitest";
import type { DesktopNotificationPreference } from "#shared/notifications/notice.ts";
import { notificationDisplayName } from "#shared/notifications/texts.ts";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const conversation = { agentId: "main", sessionId: "morvane:u1:main:a" };
const turn = {
  eventId: "turn-1:terminal",
  category: "agent",
  kind: "agent.task.done",
  severity: "result",
  title: "Tolv\nis  done",
  body: "High tide at two",
  target: { type: "agent.session", ...conversation },
  preference: { category: "agent", channel: "push", kind: "agent.task.done" },
} as const;

/** A host whose user is signed in and looks elsewhere. */
async function open(options: Parameters<typeof hostForTest>[0] = {}) {
  const home = hostForTest(options);
  const { host, asked, system } = home;
  const window = host.main.open();
  const desktop = await home.desktopOf(window);
  const signIn = (ownerId: string, sessionEpoch: number) =>
    desktop.accountSession?.is?.({ state: "active", ownerId, sessionEpoch });
  signIn("u1", 3);
  system.windowBecomes(window, { focused: false });
  const prefer = (items: DesktopNotificationPreference[] = [], sessionEpoch = 3) =>
    desktop.notifications?.syncPreferences?.({ ready: true, sessionEpoch, items });
  const show = (more: object = {}) => desktop.notifications?.show?.({ ...turn, sessionEpoch: 3, ...more });
  const notices = () => asked.flatMap(({ what, value }) => (what === "notify" ? [value] : []));
  return { ...home, window, desktop, signIn, prefer, show, notices };
}

test("a turn that ends behind another window is told once, and a press leads to its conversation", async () => {
  const { desktop, prefer, show, notices, system, window } = await open();
  // Nothing is told as long as it isn't known what the user wants to hear.
  expect(await show()).toBe(false);
  await prefer();
  expect([await show(), await show()]).toEqual([true, false]);
  expect(notices()).toEqual([{ id: turn.eventId, title: "Tolv is done", body: turn.body }]);
  const opened: unknown[] = [];
  desktop.tray?.onOpenRequest?.((request) => opened.push(request));
  system.notificationPressed({ id: turn.eventId });
  await expect.poll(() => opened).toEqual([{ action: "session", ...conversation }]);

  system.windowBecomes(window, { visible: true, focused: true });
  expect(await show({ eventId: "turn-2:terminal" })).toBe(false);
});

test("whoever looks at the conversation in a window of its own isn't told of it", async () => {
  const { desktop, prefer, show, notices, system, shell } = await open();
  await prefer();
  await desktop.window?.openDetachedChat?.({ ...conversation, conversationId: conversation.sessionId });
  const own = shell.windows.find(({ role }) => role === "detached-chat")!;
  system.windowBecomes(own, { visible: true, focused: true });
  expect([await show(), notices()]).toEqual([true, []]);
  system.windowBecomes(own, { focused: false });
  expect([await show(), notices().length]).toEqual([true, 1]);
});

test.each<[string, object, DesktopNotificationPreference[]]>([
  ["of another session", { sessionEpoch: 2 }, []],
  ["with a target that can't be read", { target: { type: "agent.session", agentId: "main" } }, []],
  ["without words", { title: "\u0000\n" }, []],
  ["whose kind is switched off", {}, [{ ...turn.preference, enabled: false }]],
  ["whose category is switched off", {}, [{ category: "agent", channel: "push", enabled: false }]],
  [
    "whose older kind is switched off",
    { preference: { ...turn.preference, kind: "agent.cron" } },
    [{ ...turn.preference, enabled: false }],
  ],
])("a notice %s isn't shown", async (_, more, preferences) => {
  const { prefer, show, notices } = await open();
  await prefer(preferences);
  expect([await show(more), notices()]).toEqual([false, []]);
});

test("another account finds no notice of the one before, and a late press opens nothing", async () => {
  const { desktop, prefer, show, asked, signIn, system } = await open();
  await prefer();
  await show();
  signIn("u2", 4);
  expect(asked).toContainEqual({ what: "dismiss notification", value: turn.eventId });
  const opened: unknown[] = [];
  desktop.tray?.onOpenRequest?.((request) => opened.push(request));
  system.notificationPressed({ id: turn.eventId });
  expect([await prefer([], 3), await show(), opened]).toEqual([false, false, []]);
});

const endedAt = Date.now();
const upload = (id: string, more: object = {}) =>
  ({
    id,
    type: "upload",
    status: "completed",
    title: `Album ${id}`,
    updatedAt: endedAt,
    ownerId: "u1",
    sessionEpoch: 3,
    source: "live",
    ...more,
  }) as const;

test("of ten transfers that end at once four are told at once, the others a moment later, and each once", async () => {
  const { host, prefer, notices } = await open();
  await prefer();
  for (let at = 0; at < 10; at++) for (const _ of [1, 2]) host.notices.transfers.add(upload(String(at)));
  await expect.poll(() => notices().length).toBe(4);
  await expect.poll(() => notices().length).toBe(10);
  expect(notices()[0]).toMatchObject({ title: "Uploaded", body: "Album 0" });
});

test("what ends while nobody can be told is told after the next start, once and to its own account", async () => {
  const folder = temporaryFolder();
  const before = hostForTest({ folder });
  before.host.notices.transfers.add(upload("1", { title: "/home/robin/taxes.pdf", status: "failed" }));
  before.host.notices.transfers.add(upload("2", { ownerId: "u2" }));
  before.host.notices.transfers.end();
  const next = await open({ folder });
  await next.prefer();
  await expect.poll(next.notices).toMatchObject([{ title: "Upload failed", body: "Your files" }]);
  next.host.notices.transfers.end();
  const last = await open({ folder });
  await last.prefer();
  last.host.notices.transfers.add(upload("3"));
  await expect.poll(last.notices).toMatchObject([{ body: "Album 3" }]);
});

test.each([
  ["Grandma’s  birthday 👩‍👩‍👧", "Grandma’s birthday 👩‍👩‍👧"],
  ["Meeting on 3/12/2026, and/or later", "Meeting on 3/12/2026, and/or later"],
  ["x".repeat(90), "x".repeat(80)],
  ["/home/robin/taxes", ""],
  ["C:\\Users\\robin", ""],
  ["see taxes.pdf", ""],
  ["Household/Energy/Bills", ""],
  ['["a","b"]', ""],
  ["<b>bold</b>", ""],
  ["{{name}}", ""],
  ["notification.agent.cron", ""],
  ["turn\u202egpj", ""],
  ["7d1f0c9a-1111-4a2b-9c3d-000000000000", ""],
])("the name %j may be shown as %j", (name, shown) => expect(notificationDisplayName(name)).toBe(shown));
