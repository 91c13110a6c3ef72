import { Window } from "happy-dom";
import { randomFrom } from "#shared/random.ts";
import { startHome } from "#sim/home.ts";
import type { Mix } from "./run.ts";

const browser = new Window({ url: "http://127.0.0.1/" });
const { document, location } = browser;
// What a page looks after as long as it lives mustn't keep the run from ending.
const { setInterval: every, setTimeout: later } = globalThis;
Object.assign(globalThis, {
  setInterval: (...given: Parameters<typeof every>) => every(...given).unref(),
  setTimeout: (...given: Parameters<typeof later>) =>
    (given[1] ?? 0) > 3000 ? later(...given).unref() : later(...given),
});
Object.assign(globalThis, { document, window: Object.assign(new EventTarget(), { document, location, localStorage }) });
const { expectIdentity, persistVornAuthBundle } = await import("#src/services/account/index.ts");
const { activateDeviceSession, createLocalServerClient } = await import("#src/services/local-server/index.ts");
const { useConnectionStore } = await import("#src/stores/connection/index.ts");
const { currentIMLists, loadIMChannels } = await import("#src/stores/im-channel/channels.ts");
const { scanAttemptFor } = await import("#src/stores/im-channel/scan/shared.ts");
const { KeyFlow } = await import("#src/stores/im-channel/keys/flow.ts");
const { useWorkspaceStore } = await import("#src/stores/workspace/index.ts");
const { getPlatformConfigOrUnknown } = await import("#src/utils/im-channel/platforms.ts");
const { SCAN_FIRST_SERVICES } = await import("#src/utils/im-channel/scan/services.ts");

const STEPS = 30;
const TROUBLE = ["start", "poll", "cancel"] as const;

/**
 * Codes come and go and keys are typed while phones scan, answers get lost, time passes, the window is hidden, the user
 * goes to other chats and to another device, and another computer connects and disconnects at the same one. In the end no
 * step is busy, the device waits for nobody, has made no channel twice, and gives a new code; the other device was never
 * asked.
 */
export const mix: Mix = {
  times: 60,
  play: async (seed, print) => {
    const home = await startHome({ pace: 0, pages: "out/pages", port: 0 });
    try {
      return await play(home, seed, print);
    } finally {
      await home.close();
    }
  },
};

type Home = Awaited<ReturnType<typeof startHome>>;
const pause = (ms: number) => new Promise((resolve) => void setTimeout(resolve, ms));
const soon = async (fact: () => boolean) => {
  for (let left = 400; left > 0 && !fact(); left--) await pause(10);
  return fact();
};

let isHidden = false;
Object.defineProperty(document, "hidden", { configurable: true, get: () => isHidden });
function hide(hidden: boolean): void {
  isHidden = hidden;
  document.dispatchEvent(new browser.Event("visibilitychange"));
}

function connect(home: Home, to = 0): void {
  const device = home.devices[to]!;
  const client = createLocalServerClient(device.host, device.sn, device.port);
  activateDeviceSession(client, "demo");
  const result = { client, deviceSn: device.sn, mode: "lan", baseUrl: client.baseUrl };
  useConnectionStore.setState({ phase: "connected", targetSn: device.sn, result: result as never });
}

async function play(home: Home, seed: number, print: ((line: string) => void) | undefined) {
  const random = randomFrom(seed);
  const pick = <T>(from: readonly T[]): T => from[random(from.length)] as T;
  const { messengers, onboarding, ...device } = home.devices[0]!;
  const fail = home.devices[0]!.fail;
  messengers.channels = [];
  // Pages in a browser reach the cloud where they come from.
  Object.assign(globalThis, { location: new URL(home.ready.url ?? "") });
  persistVornAuthBundle(home.clouds.Global.signIn("demo@example.com"), true);
  for (const { sn, identityKey } of home.devices) expectIdentity(sn, identityKey);
  connect(home);
  await useWorkspaceStore.getState().fetchAgents();

  const shown = new Map<ReturnType<typeof scanAttemptFor>, () => void>();
  const open = (agentId: string, service = pick(SCAN_FIRST_SERVICES)) => {
    const attempt = scanAttemptFor({ service, agentId });
    const leave = attempt.enter();
    if (!shown.has(attempt)) shown.set(attempt, leave);
    return attempt;
  };
  const flows: InstanceType<typeof KeyFlow>[] = [];
  const type = (flow = pick(flows)) =>
    void flow?.submit({ bot_token: pick(["77001:abcdefgh", "77001:abcdefgh-revoked"]) });
  const elsewhere = home.devices[1]!;
  /** Another computer works with the same device, and knows nothing of what this page does. */
  const { host, sn, port } = home.devices[0]!;
  const otherComputer = createLocalServerClient(host, sn, port);
  const acts = {
    begins: () =>
      void otherComputer
        .startChannelOnboarding(pick(["feishu", "wechat"]), {
          agent_id: pick(["main", "scout"]),
          expected_absent: true,
        })
        .catch(() => {}),
    disconnects: () => {
      const channel = pick(messengers.channels);
      if (channel) void otherComputer.deleteChannel(channel.id).catch(() => {});
    },
    keys: () => {
      const platform = getPlatformConfigOrUnknown("telegram");
      const flow = new KeyFlow({ platform, agentId: pick(["main", "scout"]), agentName: "Tolv" });
      flow.enter();
      flows.push(flow);
      type(flow);
    },
    again: () => type(),
    hide: () => hide(!isHidden),
    chat: () => useWorkspaceStore.setState({ currentAgentId: pick(["main", "scout", "keeper"]) }),
    away: async () => {
      connect(home, 1);
      for (const flow of flows) type(flow);
      await pause(random(3) * 15);
      connect(home);
    },
    open: () => void open(pick(["main", "scout"])),
    close: () => {
      const [attempt, leave] = pick([...shown]) ?? [];
      if (attempt) shown.delete(attempt);
      leave?.();
    },
    renew: () => void pick([...shown.keys()])?.renew(),
    scan: () => {
      const session = pick(onboarding.open);
      if (session) onboarding.answer(session, pick(["allow", "allow", "refuse", "expire"]));
    },
    trouble: () => {
      const kind = pick(["feishu", "dingtalk", "wechat", "wecom"]);
      fail(`POST /api/v1/channel/${kind}/onboarding/${pick(TROUBLE)}`, pick(["reset", "lost-answer"]));
    },
    later: () => home.world.putForward(pick([10_000, 400_000])),
    way: () => connect(home),
  };
  for (let step = 0; step < STEPS; step++) {
    const act = pick([
      ...(["open", "open", "close", "renew", "scan", "scan", "trouble", "later", "way"] as const),
      ...(["keys", "again", "hide", "chat", "away", "begins", "disconnects"] as const),
    ]);
    await acts[act]();
    await pause(random(3) * 15);
    print?.(`${step} ${act}, ${onboarding.open.length} codes, ${messengers.channels.length} channels`);
  }

  hide(false);
  if (!(await soon(() => flows.every(({ view }) => !view.getState().isBusy)))) return "a step is busy for ever";
  if (elsewhere.onboarding.started) return "a step went to another device";
  for (const flow of flows) flow.leave();
  for (const leave of shown.values()) leave();
  await pause(50);
  // A start whose answer was lost has shown its code to nobody; it runs out by itself.
  await home.world.putForward(400_000);
  if (!(await soon(() => onboarding.open.length === 0))) return "the device still waits for a phone";
  const made = messengers.channels.map(({ agent_id, kind }) => `${agent_id} ${kind}`);
  if (new Set(made).size < made.length) return `there are two of a kind: ${made.join(", ")}`;
  await loadIMChannels(true);
  const listed = currentIMLists()?.connected.length;
  if (listed !== made.length) return `the page knows ${listed} of ${made.length} channels`;
  const last = open("keeper", "lark");
  const comesTo = (state: string) => soon(() => last.view.getState().state === state);
  // Trouble that was still to come is met now. One press later there is a code.
  let hasCode = await comesTo("scan");
  for (let left = 3; left > 0 && !hasCode; left--) {
    void last.renew();
    hasCode = await comesTo("scan");
  }
  const seen = JSON.stringify(last.view.getState());
  shown.get(last)?.();
  return hasCode ? undefined : `no new code on ${device.name}: ${seen}`;
}
