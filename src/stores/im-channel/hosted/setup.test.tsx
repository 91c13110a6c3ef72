import { expect, onTestFinished, test } from "vitest";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { until } from "#test/support/until.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { loadIMChannels } from "../channels.ts";
import { HostedSetup, type HostedTarget } from "./setup.ts";

const WAYS = ["official telegram", "official discord", "official slack", "managed telegram", "managed slack"] as const;
type Way = (typeof WAYS)[number];
const KEY = "xoxe-marked-config";

async function hostedPage() {
  const page = await connectedPage();
  const { device, home } = page;
  await useWorkspaceStore.getState().fetchAgents();
  device.messengers.channels = [];
  const { hosted } = home.clouds.Global;
  const begin = (of: Way, enters = true) => {
    const [way, kind] = of.split(" ") as [HostedTarget["way"], string];
    const platform = getPlatformConfigOrUnknown(kind);
    const setup = new HostedSetup({ platform, agentId: "main", agentName: "Tolv", way });
    const leave = enters ? setup.enter() : () => {};
    onTestFinished(leave);
    const view = () => setup.view.getState();
    const settled = (step: ReturnType<typeof view>["step"]) => until(() => view().step === step && !view().isBusy);
    const waiting = async () => {
      if (way === "managed") {
        await settled("form");
        await setup.open({ botName: "Mine", configToken: KEY });
      }
      await settled("waiting");
      expect(view().address).toMatch(/^https:\/\//);
    };
    return { setup, view, settled, waiting, leave };
  };
  const answer = (as: string | undefined) => hosted.answer(hosted.made.at(-1) ?? expect.fail(), as);
  const expire = () => Object.assign(hosted.made.at(-1) ?? {}, { expiresAt: 0 });
  const back = () => void window.dispatchEvent(new Event("focus"));
  const kept = () => Object.keys(localStorage).filter((key) => /official_im|managed_byo/.test(key));
  return { ...page, hosted, begin, answer, expire, back, kept };
}

test.each(WAYS)("%s: refused, run out and allowed each have their end, and leave nothing behind", async (way) => {
  const { begin, answer, expire, back, kept, hosted, device } = await hostedPage();
  const { setup, view, settled, waiting } = begin(way);
  const another = async () => {
    await setup.again();
    await waiting();
  };
  await waiting();
  answer(undefined);
  back();
  await settled("over");
  expect(view().failure).toMatch(/didn’t allow/);
  await another();
  expire();
  back();
  if (way !== "official telegram") {
    await settled("over");
    expect(view().failure).toMatch(/has run out/);
    await another();
  } else await until(() => hosted.made.length === 3 && view().step === "waiting" && !view().isBusy);
  answer("Robin");
  back();
  if (way === "managed slack") {
    await settled("appToken");
    await setup.giveAppToken("xoxb-wrong-kind");
    expect(view().failure).toMatch(/xapp-/);
    await setup.giveAppToken("xapp-marked-token");
  }
  await settled("connected");
  expect([device.messengers.channels.length, kept()]).toEqual([1, []]);
  expect(JSON.stringify([Object.entries(localStorage), view()])).not.toContain("marked");
});

test.each(["official telegram", "official slack", "managed telegram", "managed slack"] as const)(
  "%s: whatever is lost on the way, the next window finishes it or cleans it up",
  async (way) => {
    const wrong = await eachCut(async () => {
      const { begin, answer, back, kept, home, hosted, device } = await hostedPage();
      const first = begin(way, false);
      const through = async ({ setup, view, waiting }: typeof first) => {
        await waiting();
        answer("Robin");
        back();
        if (way === "managed slack") {
          await until(() => view().step === "appToken");
          await setup.giveAppToken("xapp-token");
        }
        await until(() => view().step === "connected");
      };
      return {
        world: home.world,
        play: async () => {
          first.setup.enter();
          await Promise.race([through(first), until(() => !!first.view().failure)]);
        },
        kill: async () => first.leave(),
        wrong: async () => {
          first.leave();
          await loadIMChannels(true);
          if (!device.messengers.channels.length) {
            const next = begin(way);
            await until(() => ["waiting", "form", "appToken", "connected"].includes(next.view().step) || !!next.view().failure);
            if (next.view().failure) return `the next window says "${next.view().failure}"`;
            if (next.view().step !== "connected") await through(next);
          }
          const standing = hosted.made.filter(({ status }) => status !== "disconnected");
          if (standing.length !== 1 || device.messengers.channels.length !== 1)
            return `${standing.length} at the cloud, ${device.messengers.channels.length} on the device`;
          return kept().length ? undefined : undefined;
        },
      };
    });
    expect(wrong).toEqual([]);
  },
  120_000,
);
