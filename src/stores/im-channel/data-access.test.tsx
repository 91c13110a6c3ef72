import { expect, onTestFinished, test, vi } from "vitest";
import { currentCLIAuthAttemptToken, nextCLIAuthAttemptToken } from "#src/services/im-channel/cli-auth-fence.ts";
import { ok } from "#sim/device/replies.ts";
import { giveOutsideAnswer } from "#sim/outside-answers.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { pause } from "#src/utils/pause.ts";
import { consumeAgentNewSessionMark } from "#src/utils/storage/skill-install-mark.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { until } from "#test/support/until.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { currentIMLists, loadIMChannels } from "./channels.ts";
import { DataAccessSetup } from "./data-access.ts";
import { WhatsAppSetup } from "./whatsapp.ts";

const FEISHU = 5;
const LARK = 1;
const WECOM = 6;

/** The tests' browser has no locks among windows; these keep the order in the same way. */
function withLocks() {
  let last: Promise<unknown> = Promise.resolve();
  const request = (_: string, work: () => unknown) => {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
  const locks = vi.spyOn(navigator, "locks", "get").mockReturnValue({ request } as never);
  onTestFinished(() => locks.mockRestore());
}

async function readingPage(hasLocks = true) {
  if (hasLocks) withLocks();
  const page = await connectedPage();
  const { device } = page;
  await useWorkspaceStore.getState().fetchAgents();
  delete device.messengers.find(WECOM)?.["data_access_status"];
  delete device.messengers.find(LARK)?.["unified_state"];
  await loadIMChannels(true);
  const begin = (id: number) => {
    const channel = currentIMLists()?.connected.find((row) => row.channel?.id === id)?.channel ?? expect.fail();
    const setup = new DataAccessSetup({ channel, agentName: "Tolv", service: "Feishu" });
    const leave = setup.enter();
    onTestFinished(leave);
    const view = () => setup.view.getState();
    const settled = (step: ReturnType<typeof view>["step"]) => until(() => view().step === step && !view().isBusy);
    return { setup, view, settled, leave };
  };
  return { ...page, begin, access: device.dataAccess };
}

test.each([
  ["Feishu", FEISHU],
  ["Lark", LARK],
  ["WeCom", WECOM],
])("an agent may read %s once the device is ready and the user has allowed it", async (name, id) => {
  const { begin, device, access } = await readingPage();
  const { setup, view, settled } = begin(id);
  const seen = new Set<unknown>();
  setup.view.subscribe(({ prepares }) => seen.add(prepares));
  await setup.begin();
  await settled("authorize");
  expect([...seen]).toEqual(expect.arrayContaining(["install_cli", "oauth"]));
  await setup.check();
  expect(view()).toMatchObject({ step: "authorize", isQuiet: true });
  const { address } = view();
  if (name === "WeCom") access.answer(id, true);
  else {
    expect(address).toContain(name === "Lark" ? "accounts.larksuite.com" : "accounts.feishu.cn");
    giveOutsideAnswer(new URL(address ?? "").searchParams.get("user_code"), "Robin");
  }
  await setup.check();
  await settled("done");
  expect([device.messengers.find(id)?.["data_access_status"], access.running]).toEqual(["on", []]);
  expect(consumeAgentNewSessionMark(setup.target.channel.agent_id)).toBe(true);
});

test("whatever is lost, nothing runs on that the user believes stopped", async () => {
  const wrong = await eachCut(async () => {
    const { begin, home, access } = await readingPage();
    const { setup, view, leave } = begin(FEISHU);
    return {
      world: home.world,
      play: async () => {
        await setup.begin();
        await until(() => view().step === "authorize" || !!view().failure);
        leave();
        await Promise.race([until(() => !access.running.length), pause(300)]);
      },
      kill: async () => leave(),
      wrong: async () => {
        await pause(50);
        await loadIMChannels(true);
        const row = currentIMLists()?.connected.find(({ channel }) => channel?.id === FEISHU)?.channel;
        const says = ["preparing", "pending"].includes(row?.data_access_status ?? "");
        if (!access.running.length) return undefined;
        if (!says) return "it runs, and its row says nothing";
        const next = begin(FEISHU);
        await next.setup.pause();
        return access.running.length ? "a later look can't end it" : undefined;
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("nobody waits for a channel that was disconnected elsewhere", async () => {
  const { begin, device } = await readingPage();
  const { setup, view, settled } = begin(FEISHU);
  await setup.begin();
  await settled("authorize");
  device.messengers.channels = [];
  await settled("failed");
  expect(view().end).toEqual({ message: expect.stringContaining("no longer exists"), retry: "hidden" });
});

test("an answer about another channel allows nothing here", async () => {
  const { begin, device } = await readingPage();
  const { setup, view, settled } = begin(FEISHU);
  await setup.begin();
  await settled("authorize");
  const { channel } = setup.target;
  const other = { ...channel, id: LARK, data_access_status: "on", unified_state: undefined };
  device.fail(`POST /api/v1/channel/${FEISHU}/feishu/cli-auth/check`, ok({ channel: other, status: "on" }));
  await setup.check();
  expect([view().step, consumeAgentNewSessionMark(channel.agent_id)]).toEqual(["authorize", false]);
});

test("a window whose attempt was replaced by another ends nothing of the other's", async () => {
  const { begin, access } = await readingPage();
  const [one, other] = [begin(FEISHU), begin(FEISHU)];
  await one.setup.begin();
  await one.settled("authorize");
  await other.setup.begin();
  expect(await one.setup.pause()).toBe(false);
  expect(one.view().failure).toBeTruthy();
  expect(access.running).toEqual([FEISHU]);
  expect(await other.setup.pause()).toBe(true);
  expect(access.running).toEqual([]);
});

test("four windows draw rising numbers, none twice and none left out; without locks nothing is sent", async () => {
  withLocks();
  localStorage.setItem(STORAGE_KEYS.cliAuthFence, JSON.stringify({ version: 2, clientId: "old", sequence: 9 }));
  const drawn = await Promise.all(Array.from({ length: 40 }, nextCLIAuthAttemptToken));
  expect(drawn.map(({ sequence }) => sequence).toSorted((a, b) => a - b)).toEqual(drawn.map((_, at) => at + 1));
  expect(new Set(drawn.map(({ client_id }) => client_id)).size).toBe(1);
  expect(drawn[0]?.client_id).toMatch(/^web-[0-9a-f]{32}$/);
  expect(currentCLIAuthAttemptToken()).toEqual(drawn.at(-1));
  const { begin, asked } = await readingPage(false);
  const locks = vi.spyOn(navigator, "locks", "get").mockReturnValue(undefined as never);
  onTestFinished(() => locks.mockRestore());
  const { setup, view } = begin(FEISHU);
  await setup.begin();
  expect(view()).toMatchObject({ step: "ask", failure: expect.stringContaining("nothing was sent") });
  expect(asked().filter((line) => line.includes("cli-auth"))).toEqual([]);
});

test.each([
  [{ code: "login_denied" }, "didn’t allow", "primary"],
  [{ code: "x", class: "upstream_fault", retry: "no_retry" }, "", "hidden"],
  [{ code: "x", class: "of-tomorrow", retry: "retry_now" }, "", "secondary"],
  [{ code: "nobody-knows" }, "couldn’t be opened", "primary"],
])("a failure %o has a sentence of ours", async (failure, words, retry) => {
  const { begin, access } = await readingPage();
  access.fails = failure;
  const { setup, view, settled } = begin(FEISHU);
  await setup.begin();
  await settled("failed");
  expect(view().end).toMatchObject({ retry, message: expect.stringContaining(words) });
  expect(view().end?.message).not.toMatch(/^$|device-own|imChannel/);
});

test("WhatsApp is connected with keys, a public address and a first message", async () => {
  const { device, home } = await readingPage();
  const setup = new WhatsAppSetup({ agentId: "main", agentName: "Tolv" });
  onTestFinished(setup.enter());
  const view = () => setup.view.getState();
  const keys = { phone_number_id: "1029384756", access_token: "EAA-marked", app_secret: "marked-secret" };
  await setup.save({ ...keys, access_token: "EAA-marked-revoked" });
  expect(view()).toMatchObject({ step: "keys", failure: expect.stringContaining("doesn’t accept") });
  await Promise.all([setup.save(keys), setup.save(keys)]);
  expect(view()).toMatchObject({ step: "console", failure: undefined, status: { tunnel_ready: true } });
  expect(view().status?.callback_url).toMatch(/^https:\/\/.+\/whatsapp-cloud\/webhook\/\d+$/);
  const back = () => window.dispatchEvent(new Event("focus"));
  giveOutsideAnswer("developers.facebook.com", "Robin");
  back();
  await until(() => view().step === "owner");
  giveOutsideAnswer(view().status?.phone_number ?? "", "Robin");
  back();
  await until(() => view().step === "done");
  expect(device.messengers.channels.filter(({ kind }) => kind === "whatsapp_cloud")).toHaveLength(1);
  const kept = [home.world.journal.entries, Object.entries(localStorage), Object.entries(sessionStorage), view()];
  expect(JSON.stringify(kept)).not.toContain("marked");
});

test("a window that was hidden while the device prepares finds the page to allow it when it is seen again", async () => {
  const { begin, asked } = await readingPage();
  const { setup, view, settled } = begin(FEISHU);
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  onTestFinished(() => hidden.mockRestore());
  await setup.begin();
  expect(view().step).toBe("preparing");
  await pause(100);
  expect(asked().filter((line) => line.endsWith("/status"))).toEqual([]);
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event("visibilitychange"));
  await settled("authorize");
});
