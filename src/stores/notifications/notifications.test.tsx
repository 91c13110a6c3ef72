import { expect, onTestFinished, test, vi } from "vitest";
import { changeLanguage } from "#src/i18n/index.ts";
import { persistVornAuthBundle } from "#src/services/account/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { hostForTest } from "#test/support/host.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { initAuthStore } from "../auth/index.ts";
import { notifyDesktopAgentTurn } from "./agent-turns.ts";
import { startNoticePreferences } from "./preferences.ts";

beginWithoutAccount();

const PREFERENCES = "GET /v1/api/notifications/preferences";

/** The workspace page in its application, behind another window. */
async function start() {
  const home = await homeForTest();
  const application = hostForTest({ settings: home.settings });
  const window = application.host.main.open();
  globalThis.desktop = await application.desktopOf(window);
  application.system.windowBecomes(window, { focused: false });
  const cloud = home.clouds.Global;
  const ends = [initAuthStore()];
  onTestFinished(() => {
    for (const end of ends) end();
    globalThis.desktop = undefined;
  });
  const follow = () => ends.push(startNoticePreferences());
  let turns = 0;
  const tell = (kind: "agent.task.done" | "agent.cron" = "agent.task.done") => {
    turns += 1;
    const eventId = `turn-${String(turns)}:terminal`;
    return notifyDesktopAgentTurn({ eventId, kind, outcome: "completed", agentId: "main", sessionId: "a" });
  };
  const signIn = (name: string) => persistVornAuthBundle(cloud.signIn(name), true);
  const titles = () =>
    application.asked.flatMap(({ what, value }) => (what === "notify" ? [(value as { title: string }).title] : []));
  return { cloud, follow, tell, signIn, titles, ends };
}

test("ended turns are told in the user's language, also without the internet once the wishes are known", async () => {
  const { cloud, follow, tell, signIn, titles } = await start();
  expect(await tell()).toBe(false);
  follow();
  signIn("demo@example.com");
  await vi.waitFor(async () => expect(await tell()).toBe(true));
  await changeLanguage("zh-CN");
  onTestFinished(async () => {
    await changeLanguage("en");
  });
  expect(await tell("agent.cron")).toBe(true);
  expect(titles()).toEqual(["Your agent is done", "定时任务有新消息"]);

  // Whoever signs in next is told nothing before their own wishes are known.
  cloud.fail(PREFERENCES, { code: "unavailable", reason: "BUSY" });
  signIn("slider@example.com");
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(await tell()).toBe(false);
  tokenStorage.clear();
  expect(await tell()).toBe(false);
});

test("the last known wishes hold while the cloud is away, and a kind that was switched off is silent", async () => {
  const { cloud, follow, tell, signIn, ends } = await start();
  cloudAnswersWith((path, data) =>
    path.endsWith("/preferences")
      ? { items: [{ category: "agent", channel: "push", kind: "agent.cron", enabled: false }, { category: "agent" }] }
      : data,
  );
  follow();
  signIn("demo@example.com");
  await vi.waitFor(async () => expect(await tell()).toBe(true));
  expect(await tell("agent.cron")).toBe(false);

  ends.pop()?.();
  cloud.fail(PREFERENCES, { code: "unavailable", reason: "BUSY" });
  await globalThis.desktop?.notifications?.syncPreferences?.({ ready: false, sessionEpoch: 1, items: [] });
  follow();
  await vi.waitFor(async () => expect(await tell()).toBe(true));
  expect(await tell("agent.cron")).toBe(false);
});
