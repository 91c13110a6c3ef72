import { expect, onTestFinished, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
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
