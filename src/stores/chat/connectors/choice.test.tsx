import { expect, test } from "vitest";
import { pause } from "#src/utils/pause.ts";
import { A, openChat } from "#test/support/open-chat.ts";
import { useChatStore } from "../store.ts";
import { chooseConnectors, loadConnectorChoice, refreshConnectorChoice } from "./choice.ts";

const choice = () => useChatStore.getState().connectorOverridesByConv[A];

test("a chat's connectors are those that the device has, also when it refuses a change", async () => {
  const { device } = await openChat();
  await loadConnectorChoice("main", A);
  expect(choice()).toBeUndefined();
  const custom = { provider: "custom_api:7", target_kind: "custom_api", target_id: "7", enabled: true } as const;
  const chosen = [{ provider: "mail", enabled: false }, custom];
  await chooseConnectors("main", A, chosen);

  const change = `PATCH /api/v1/connectors/chat/agents/main/sessions/${encodeURIComponent(A)}/settings`;
  device.fail(change, { status: 503 });
  await expect(chooseConnectors("main", A, [])).rejects.toThrow();
  expect(choice()).toEqual(chosen);
  for (let time = 0; time < 2; time++) device.fail(change, { status: 503 });
  const atOnce = [[], [custom]].map((next) => chooseConnectors("main", A, next));
  expect((await Promise.allSettled(atOnce)).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect(choice()).toEqual(chosen);
  device.fail(change, "lost-answer");
  await expect(chooseConnectors("main", A, [custom])).rejects.toThrow();
  expect(choice()).toEqual([custom]);
  await chooseConnectors("main", A, chosen);

  useChatStore.setState({ connectorOverridesByConv: {} });
  await loadConnectorChoice("main", A);
  expect(choice()).toEqual(chosen);
});

test("what was read before the user switched something off doesn't switch it on again", async () => {
  const { client } = await openChat();
  const mail = (enabled: boolean) => [{ provider: "mail", enabled }];
  await chooseConnectors("main", A, mail(true));
  const { getConversationSettings: read } = client;
  const [hasRead, goesOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  client.getConversationSettings = async (...asked) => {
    client.getConversationSettings = read;
    const answer = await read.apply(client, asked);
    hasRead.resolve();
    await goesOn.promise;
    return answer;
  };
  const late = refreshConnectorChoice("main", A);
  await hasRead.promise;
  const chosen = chooseConnectors("main", A, mail(false));
  // It waits for the reading. If it didn't, it would be over by then.
  await Promise.race([chosen, pause(100)]);
  goesOn.resolve();
  expect(await late).toEqual(mail(false));
  await chosen;
  expect(choice()).toEqual(mail(false));
});

test("a choice that meets another window's change of the same chat is kept all the same", async () => {
  const { client, device } = await openChat();
  device.fail(`PATCH /api/v1/connectors/chat/agents/main/sessions/${encodeURIComponent(A)}/settings`, { status: 409 });
  await chooseConnectors("main", A, [{ provider: "mail", enabled: false }]);
  const { config_revision: now } = await client.getConversationSettings("main", A);
  await client.replaceConversationConnectorPreferences("main", A, now, { mode: "inherit", targets: [] });
  await chooseConnectors("main", A, [{ provider: "mail", enabled: false }]);
  const { connector_preferences: kept } = await client.getConversationSettings("main", A);
  expect(kept.targets).toMatchObject([{ target_id: "mail", enabled: false }]);
});

test("a switch leaves the limits of all services as the device has them, its own, too", async () => {
  const { client } = await openChat();
  const limited = {
    target_kind: "app" as const,
    target_id: "mail",
    enabled: true,
    connection_id: "a",
    requested_tools: ["search"],
  };
  const notes = { target_kind: "app", target_id: "notes", enabled: false } as const;
  const { config_revision: now } = await client.getConversationSettings("main", A);
  await client.replaceConversationConnectorPreferences("main", A, now, { mode: "selected", targets: [limited, notes] });
  const kept = async () => (await client.getConversationSettings("main", A)).connector_preferences.targets;
  const switched = async (mail: boolean) => {
    await refreshConnectorChoice("main", A);
    await chooseConnectors("main", A, [
      { provider: "mail", enabled: mail },
      { provider: "notes", enabled: true },
    ]);
  };
  await switched(true);
  expect(await kept()).toEqual([limited, { ...notes, enabled: true }]);
  await switched(false);
  await switched(true);
  expect(await kept()).toEqual([limited, { ...notes, enabled: true }]);
});
