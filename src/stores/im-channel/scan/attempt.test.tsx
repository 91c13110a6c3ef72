import { expect, onTestFinished, test } from "vitest";
import { SCAN_FIRST_SERVICES } from "#src/utils/im-channel/scan/services.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { currentIMLists, loadIMChannels } from "../channels.ts";
import type { ScanTarget } from "./attempt.ts";
import { scanAttemptFor } from "./shared.ts";

async function scanPage() {
  const { device, home } = await connectedPage();
  await useWorkspaceStore.getState().fetchAgents();
  const { messengers, onboarding } = device;
  messengers.channels = [];
  /** What the user does in the window, and on the phone. */
  const begin = (service: ScanTarget["service"], more: Partial<ScanTarget> = {}) => {
    const attempt = scanAttemptFor({ service, agentId: "main", ...more });
    const leave = attempt.enter();
    onTestFinished(leave);
    const view = () => attempt.view.getState();
    const comesTo = (state: string) => until(() => view().state === state);
    const phone = (how: "allow" | "refuse" | "expire") => {
      const session = onboarding.byCode(view().code ?? "");
      onboarding.answer(session ?? expect.fail("no such code"), how);
    };
    return { attempt, leave, view, comesTo, phone };
  };
  const listed = () => currentIMLists()?.connected.map(({ platform, agentId }) => `${platform.id} ${agentId}`);
  return { device, home, messengers, onboarding, begin, listed };
}

test.each(SCAN_FIRST_SERVICES)("one scan with the phone connects %s, and leaves nothing behind", async (service) => {
  const { begin, onboarding, listed, messengers } = await scanPage();
  const { comesTo, phone, leave, view } = begin(service);
  await comesTo("scan");
  expect(messengers.channels).toEqual([]);
  phone("allow");
  await comesTo("success");
  expect(view().channel?.name).toBe("Tolv");
  leave();
  expect([listed(), onboarding.open]).toEqual([[`${service} main`], []]);
});

test("a code that has run out or was refused is followed by a new one with one press, as often as one likes", async () => {
  const { begin, onboarding } = await scanPage();
  const { comesTo, phone, attempt, view } = begin("lark");
  const codes = new Set<string | undefined>();
  for (const how of ["expire", "expire", "refuse", "expire", "expire", "expire"] as const) {
    await comesTo("scan");
    codes.add(view().code);
    phone(how);
    await comesTo("actionable-error");
    expect(view().failure).toContain(how === "refuse" ? "declined" : "has expired");
    void attempt.renew();
  }
  await comesTo("scan");
  expect([codes.size, onboarding.open.length]).toEqual([6, 1]);
});

test.each([
  [95_008, "isn’t offered"],
  [95_002, "has changed in the meantime"],
])(
  "what the device refuses for good (%i) is told at once, and its code can't be scanned any more",
  async (code, said) => {
    const { begin, device, onboarding } = await scanPage();
    const { comesTo, attempt, view } = begin("wecom");
    const refusal = { status: 200, json: { code, msg: "no" } };
    // What may come right by itself is waited for.
    device.fail("POST /api/v1/channel/wecom/onboarding/poll", { status: 200, json: { code: 95_004, msg: "driver" } });
    device.fail("POST /api/v1/channel/wecom/onboarding/poll", refusal);
    await comesTo("actionable-error");
    expect([view().code, view().failure]).toEqual([undefined, expect.stringContaining(said)]);
    await until(() => !onboarding.open.length);
    await attempt.renew();
    await comesTo("scan");
  },
);

test("a device that can't do it says so, and gives no other code", async () => {
  const { begin, device } = await scanPage();
  device.fail("POST /api/v1/channel/wecom/onboarding/start", { status: 404 });
  const { comesTo, view } = begin("wecom");
  await comesTo("actionable-error");
  await until(() => view().isImpossible === true);
  expect(view().failure).toBe("Your device can’t do this yet.");
});

test.each([
  ["another host", "https://open.feishu.cn.example.com/page"],
  ["a port", "https://open.feishu.cn:8443/page"],
  ["the usual port, said aloud", "https://open.feishu.cn:443/page"],
  ["a password", "https://me:secret@open.feishu.cn/page"],
  ["a line break", "https://open.feishu.cn/pa\nge"],
  ["2,049 bytes", `https://open.feishu.cn/${"a".repeat(2049 - 23)}`],
  ["no encryption", "http://open.feishu.cn/page"],
  ["a program", "javascript:alert(1)"],
])("no code is made of an address with %s, and the user gets another way", async (_, address) => {
  const { begin, onboarding } = await scanPage();
  onboarding.otherAddresses.push(address);
  const { comesTo, view, attempt } = begin("feishu");
  await comesTo("actionable-error");
  expect([view().code, view().failure]).toEqual([undefined, expect.stringContaining("isn’t shown")]);
  await attempt.renew();
  await comesTo("scan");
  expect(onboarding.open).toHaveLength(1);
});

test("two places show one code, and go together", async () => {
  const { begin, onboarding } = await scanPage();
  const [first, second] = [begin("dingtalk"), begin("dingtalk")];
  await second.comesTo("scan");
  expect([first.view().code, onboarding.started]).toEqual([second.view().code, 1]);
  second.leave();
  expect(first.view().state).toBe("scan");
  first.leave();
  expect(second.view().state).toBe("closed");
  await until(() => !onboarding.open.length);
});

test("a scan in the last moment is known to the page, and isn't made twice", async () => {
  const { begin, onboarding, listed, messengers } = await scanPage();
  const first = begin("wechat");
  await first.comesTo("scan");
  first.phone("allow");
  first.leave();
  await until(() => listed()?.length === 1);
  const second = begin("wechat");
  await second.comesTo("success");
  expect([messengers.channels.length, onboarding.started]).toEqual([1, 1]);
});

test("signing in anew changes the channel that is there, and a changed one is refused", async () => {
  const { begin, messengers } = await scanPage();
  const made = messengers.add({ kind: "wecom", agent_id: "main", name: "Tolv", app_id: "old" });
  messengers.takeKey(made.id, "revoked");
  await loadIMChannels(true);
  const channel = currentIMLists()?.connected[0]?.channel ?? expect.fail();
  const { comesTo, phone } = begin("wecom", { channel });
  await comesTo("scan");
  phone("allow");
  await comesTo("success");
  expect(messengers.channels).toMatchObject([
    { id: made.id, status: "online", app_id: expect.stringMatching(/^bot-/) },
  ]);
});

test("a channel that a scan has made and that doesn’t work gets another code, and stays the only one", async () => {
  const { begin, messengers } = await scanPage();
  const { comesTo, phone, attempt } = begin("wecom");
  await comesTo("scan");
  phone("allow");
  messengers.takeKey(messengers.channels[0]?.id ?? 0, "revoked");
  await comesTo("actionable-error");
  void attempt.renew();
  await comesTo("scan");
  phone("allow");
  await comesTo("success");
  expect(messengers.channels).toHaveLength(1);
});
