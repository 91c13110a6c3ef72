import { expect, onTestFinished, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { until } from "#test/support/until.ts";
import { agentKey, changeSections, loadAgentConfigs, loadAgentProfile, saveAgentFile, useAgentTexts } from "./index.ts";

const place = { deviceSn: "MVT1", agentId: "scout" };

/** A device that answers when the test wants it to. */
function connect() {
  const files = new Map([
    ["SOUL", "calm"],
    ["AGENTS", "none"],
  ]);
  let profile = { user: [{ title: "Name", body: "Ann" }], memory: [] };
  const held: (() => void)[] = [];
  const late = <T,>(answer: T) => new Promise<T>((resolve) => held.push(() => resolve(answer)));
  const client = {
    deviceSn: "MVT1",
    listAgentConfigs: () => late([...files].map(([file_key, content]) => ({ file_key, content }))),
    getAgentConfig: async (_: string, key: string) => ({ content: files.get(key) }),
    upsertAgentConfig: async (_: string, key: string, content: string) => void files.set(key, content),
    getAgentProfile: () => (held.length < 2 ? late(profile) : Promise.resolve(profile)),
    patchAgentProfile: async (_: string, patch: object) => (profile = { ...profile, ...patch }),
  };
  useConnectionStore.setState({
    result: { deviceSn: "MVT1", client: client as unknown as LocalServerClient } as never,
  });
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  return { answer: () => held.splice(0).forEach((go) => go()) };
}

test("a load that began before a save brings back nothing older", async () => {
  const device = connect();
  const loads = [loadAgentConfigs(place), loadAgentProfile(place)];
  await saveAgentFile(place, "SOUL", "calm", "calm and kind");
  const was = { title: "Name", body: "Ann" };
  await changeSections(place, "user", { seen: [was], was, now: { title: "Name", body: "Ann Lee" } });
  device.answer();
  await Promise.all(loads);
  const { files, profiles } = useAgentTexts.getState();
  expect(files[agentKey(place)]?.value).toEqual({ SOUL: "calm and kind", AGENTS: "none" });
  expect(profiles[agentKey(place)]?.value?.user).toEqual([{ title: "Name", body: "Ann Lee" }]);
});

test("a section that is saved over a slow line takes nothing from what another computer and the agent write", async () => {
  const [bins, tea] = [
    { title: "Bins", body: "Monday" },
    { title: "Tea", body: "Green", since: 3 },
  ];
  const meanwhile = [
    { title: "Tea", body: "Green\nNo milk", since: 4 },
    { title: "Cat", body: "Mia" },
  ];
  let profile = { user: [bins, tea] as object[], memory: [] as object[] };
  let reads = 0;
  const client = {
    deviceSn: "MVT1",
    getAgentProfile: async () => {
      reads++;
      return profile;
    },
    patchAgentProfile: async (_: string, patch: object) => {
      if (meanwhile.length > 0) {
        profile = { ...profile, user: [bins, ...meanwhile.splice(0)] };
        const before = reads;
        await until(() => reads > before);
      }
      return (profile = { ...profile, ...patch });
    },
  };
  useConnectionStore.setState({ result: { deviceSn: "MVT1", client } as never });
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  const now = { title: "Bins", body: "Friday" };
  const all = [now, { title: "Tea", body: "Green\nNo milk", since: 4 }, { title: "Cat", body: "Mia" }];
  expect(await changeSections(place, "user", { seen: [bins, tea], was: bins, now })).toEqual(all);
  expect(profile.user).toEqual(all);
  expect(useAgentTexts.getState().profiles[agentKey(place)]?.value?.user).toEqual(all);
});
