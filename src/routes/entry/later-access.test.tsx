import { expect, onTestFinished, test } from "vitest";
import { listBindings } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { persistLastBinding } from "#src/stores/relay/last-binding.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { followRent } from "./later-access.ts";

test("a rent that ends leads to its renewal, also when the cloud couldn't tell at first", async () => {
  const { home, cloud, owner } = await payingPage("Global");
  for (const { device_sn: sn } of await listBindings()) cloud.unbind(sn);
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", rented.sn);
  const [binding] = await listBindings();
  persistLastBinding({ ...binding!, device_kind: "cloud_host" });
  let isUnclear = true;
  let answers = 0;
  cloudAnswersWith((path, data) => {
    if (!path.endsWith("/managed-hosts")) return data;
    answers += 1;
    return isUnclear ? {} : data;
  });
  const visited: unknown[] = [];
  const router = {
    state: { location: { pathname: "/workspace/chat", search: {} } },
    navigate: async ({ to }: { to: string }) => void visited.push(to),
  };
  onTestFinished(followRent(router as never));
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  const loseDevice = () => {
    useConnectionStore.setState({ phase: "discovering" });
    useConnectionStore.setState({ phase: "failed" });
  };
  await expect.poll(() => answers).toBe(1);
  isUnclear = false;
  loseDevice();
  await expect.poll(() => answers).toBe(2);
  expect(visited).toEqual([]);
  rented.expiresAt = Math.floor(home.world.now() / 1000) - 60;
  await expect
    .poll(() => {
      loseDevice();
      return visited[0];
    })
    .toBe("/onboarding/setup");
});
