import { afterEach, expect, test, vi } from "vitest";
import { serverNotification } from "#shared/notifications/server-notification.ts";
import { changeLanguage, getCurrentResolvedLanguage, i18n } from "#src/i18n/profile.ts";
import { getTemplateDefinition, NOTIFICATION_TEMPLATE_PARAM_CONTRACT } from "./catalogue.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { listedNotificationCopy, localizedNotificationCopy, resolveNotificationTemplate } from "./index.ts";

const KEYS = [
  "notification.agent.taskDone",
  "notification.agent.cron",
  "notification.calendar.reminder",
  "notification.meeting.summary.done",
  "notification.meeting.summary.failed",
  "notification.camera.semanticEvent",
  "notification.connector.expired",
  "notification.device.offline",
  "notification.device.storage",
  "notification.device.update",
  "notification.app.ready",
  "notification.skill.installed",
  "tolv.subscription.renewed",
  "tolv.subscription.expiring",
  "tolv.subscription.expired",
  "tolv.subscription.renewal_failed",
  "tolv.subscription.credits_low",
  "tolv.payment.succeeded",
  "tolv.payment.failed",
  "tolv.payment.refunded",
];
const good: Record<string, unknown> = { period_end: "2027-01-14T10:00:00Z", source: "google", version: "2.4" };
const valueOf = (name: string) =>
  good[name] ?? (NOTIFICATION_TEMPLATE_PARAM_CONTRACT[name]?.type === "number" ? 15 : "Roof");
const hostile = [
  "<img src=x onerror=alert(1)>",
  "notification.agent.cron",
  "{{title}} ${x}",
  "a\u0000b\u202ec",
  "/home/robin/taxes.pdf",
  ["<b>", "x"],
  { toString: "x" },
  "x".repeat(1_000_000),
  Infinity,
  -5,
  "1e999",
];

const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
/** Why texts were missing. Whatever an earlier file has left running may warn of something else meanwhile. */
const missing = () =>
  warned.mock.calls.flatMap(([what, told]) =>
    what === "[notifications] localization fallback" ? [(told as { reason: string }).reason] : [],
  );
afterEach(async () => {
  await changeLanguage("en");
  warned.mockClear();
});

test.each(["en", "zh-CN", "zh-TW", "fr", "es"] as const)(
  "in %s every notice has whole words, whatever the cloud sends",
  async (language) => {
    await changeLanguage(language);
    const isWhole = (text: string) =>
      text.trim() !== "" && !/[<>{}$]|undefined|NaN|“”|\s[.,。]|onerror|taxes/.test(text);
    for (const key of KEYS) {
      const names = getTemplateDefinition(key)?.params ?? [];
      const all = Object.fromEntries(names.map((name) => [name, valueOf(name)]));
      const sets: unknown[] = [all, {}, undefined, ["list"], ...names.map((name) => ({ ...all, [name]: undefined }))];
      for (const value of hostile) sets.push(Object.fromEntries(names.map((name) => [name, value])));
      for (const params of sets) {
        const { title, body } = resolveNotificationTemplate(key, params);
        expect([key, params, title, body, isWhole(title) && isWhole(body)]).toEqual([key, params, title, body, true]);
        if (language.startsWith("zh")) expect(title + body).toMatch(/\p{Script=Han}/u);
      }
    }
    expect(missing()).toEqual([]);
  },
);

test("a language without texts has English ones, and that is told once", async () => {
  await i18n.changeLanguage("pt");
  expect(getCurrentResolvedLanguage()).toBeTruthy();
  for (const _ of [1, 2, 3])
    expect(resolveNotificationTemplate("tolv.payment.succeeded", {}).title).toBe("Payment received");
  expect(missing().toSorted()).toEqual(["body", "title"]);
});

test.each<[string, unknown, string, string]>([
  ["unknown.kind", {}, "News for you", "Open it to see more."],
  [
    "notification.agent.taskDone",
    { failed: 1, title: "Tax" },
    "A task couldn’t be finished",
    "The chat says what happened.",
  ],
  [
    "notification.agent.taskDone",
    { failed: 0, summary: "secret" },
    "Your agent is done",
    "The answer is in your chat.",
  ],
  [
    "notification.calendar.reminder",
    { title: "Dentist", offset_minutes: 120, source: "GOOGLE" },
    "Dentist",
    "In 2 hours · Google Calendar",
  ],
  [
    "notification.calendar.reminder",
    { offset_minutes: 0, source: "x" },
    "An appointment",
    "It’s in your calendar · another calendar",
  ],
  ["notification.meeting.summary.done", {}, "The meeting summary is ready", "The summary can be read now."],
])("%s with %j reads %j", (key, params, title, body) => {
  expect(resolveNotificationTemplate(key, params)).toEqual({ title, body });
});

test("behind the bell an appointment has its time, which is as true a day later", () => {
  const begins = Date.now() - 86_400_000;
  const notice = serverNotification({
    id: "1",
    kind: "calendar.reminder",
    template_key: "notification.calendar.reminder",
    template_params: { title: "Dentist", offset_minutes: 60, source: "google" },
    created_at: new Date(begins - 3_600_000).toISOString(),
  })!;
  expect(listedNotificationCopy(notice).body).toBe(`${momentText(begins)} · Google Calendar`);
  expect(localizedNotificationCopy(notice).body).toBe("In 1 hour · Google Calendar");
});

test("a camera's notice says when it was, or that nobody knows", () => {
  const notice = (payload: object) =>
    localizedNotificationCopy(
      serverNotification({
        id: "1",
        kind: "camera.semantic_event",
        template_key: "notification.camera.semanticEvent",
        payload,
      })!,
    ).body;
  expect(notice({})).toBe("Look at the picture. Seen: time unknown.");
  expect(notice({ occurred_at: "2026-03-04T10:00:00Z", delayed: true })).toMatch(
    /^Look at the picture\. Seen: .*10:00.*\. Reported late\.$/,
  );
});
