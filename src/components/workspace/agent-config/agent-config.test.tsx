import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { communitySkillsForAgent } from "#src/components/workspace/chat/composer/capabilities/visible-skills.ts";
import { listAgentConnectorPolicies, revokeConnectorAccount } from "#src/services/connectors/cloud-api.ts";
import { useAgentTexts } from "#src/stores/agent-texts/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { isKnownToBeAllowed, letAgentUseConnector } from "#src/stores/connectors/agent-policy.ts";
import { loadConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { consumeAgentNewSessionMark } from "#src/utils/storage/skill-install-mark.ts";
import { connectedPage, turnTo } from "#test/support/connected-page.ts";
import { signInAnew } from "#test/support/drafts-for-test.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { AgentConfigModal } from "./agent-config-modal.tsx";

/** The settings of an agent of a simulated device. */
async function openSettingsOf(agentId: string) {
  const page = await connectedPage();
  await useWorkspaceStore.getState().fetchAgents();
  useWorkspaceStore.getState().switchAgent(agentId);
  useWorkspaceStore.getState().openAgentConfigModal();
  onTestFinished(() => {
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
    useAgentTexts.setState({ profiles: {}, files: {} }, true);
  });
  const router = await renderInRouter(<AgentConfigModal />, "/workspace/chat");
  const user = userEvent.setup();
  const go = async (name: string) => user.click(await screen.findByRole("button", { name }));
  const isOpen = () => useWorkspaceStore.getState().agentConfigModalOpen;
  return { ...page, router, user, go, isOpen, homes: page.device.agentHomes };
}

test("with a save held up, another edit is saved on the way out, and the agent’s own words stay", async () => {
  const { device, home, user, go, isOpen, homes } = await openSettingsOf("keeper");
  await go("Memory");
  await go("Edit Bins");
  await user.type(screen.getByRole("textbox", { name: "Bins" }), " Glass, too.");
  homes.learn("keeper", { title: "New", body: "Learnt meanwhile" });
  device.fail("PATCH /api/v1/agent/agents/keeper/profile", { hold: "save" });
  await go("Done");
  await home.world.holds.held("save");
  await go("Edit Holidays");
  await user.type(screen.getByRole("textbox", { name: "Holidays" }), " Water the figs.");
  await user.keyboard("{Escape}");
  await go("Save and leave");
  home.world.holds.release("save");
  await until(() => !isOpen());
  const { memory } = homes.of("keeper").profile;
  const ends = memory.map(({ title, body = "" }) => [title, body.slice(-16)]);
  expect(ends.slice(-3)).toEqual([
    ["Bins", "ing. Glass, too."],
    ["Holidays", " Water the figs."],
    ["New", "Learnt meanwhile"],
  ]);
});

test("whoever leaves unsaved words is asked on every way, and comes back to the caret", async () => {
  const { user, go, isOpen } = await openSettingsOf("keeper");
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "Personality" });
  await user.type(field, "Hm, ", { initialSelectionStart: 0, initialSelectionEnd: 0 });
  const ways = [
    () => user.keyboard("{Escape}"),
    () => go("Close"),
    () => go("Diary"),
    async () => {
      await go("Keeper. Choose another agent");
      await user.click(await screen.findByRole("option", { name: "Scout" }));
    },
  ];
  for (const leave of ways) {
    await leave();
    const question = await screen.findByRole("alertdialog");
    await user.click(within(question).getByRole("button", { name: "Cancel" }));
    await waitFor(() => expect(document.activeElement).toBe(field));
    expect([field.value.slice(0, 7), field.selectionStart, isOpen()]).toEqual(["Hm, You", 4, true]);
  }
  await go("Close");
  await go("Leave without saving");
  expect(isOpen()).toBe(false);
});

test("what was being written when the session ended stands there again, and can still be saved", async () => {
  useAuthStore.setState({ userInfo: { sub: "u1" } as never });
  onTestFinished(() => useAuthStore.setState({ userInfo: null }));
  const { user, go, homes } = await openSettingsOf("keeper");
  await user.type(await screen.findByRole("textbox", { name: "Personality" }), " Hums.");
  signInAnew();
  await renderInRouter(<AgentConfigModal />, "/workspace/chat");
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "Personality" });
  expect(field.value.slice(-6)).toBe(" Hums.");
  await go("Save");
  await until(() => homes.of("keeper").files["SOUL"]?.endsWith(" Hums."));
});

test("the agent that the question names is deleted, and its chat gives way", async () => {
  const { device, user, go, isOpen, router } = await openSettingsOf("scout");
  await go("Delete Scout");
  const question = await screen.findByRole("alertdialog", { name: "Delete Scout?" });
  const confirm = within(question).getByRole("button", { name: "Delete agent" });
  await waitFor(() => expect(within(question).queryByText("…")).toBeNull());
  await user.click(confirm);
  await user.type(await within(question).findByRole("textbox", { description: "Type “delete” first." }), "Delete");
  // Somebody else has come forward meanwhile, and the device is still busy with the first.
  useWorkspaceStore.getState().switchAgent("keeper");
  device.agentHomes.busy = ["scout"];
  await user.click(confirm);
  await screen.findByText(/Scout.* is working/);
  const names = () => useWorkspaceStore.getState().agents.map(({ name }) => name);
  await until(() => names().length === 3);
  expect([names(), isOpen()]).toEqual([["Tolv", "Scout", "Keeper"], true]);

  device.agentHomes.busy = [];
  await go("Delete Scout");
  const again = await screen.findByRole("alertdialog", { name: "Delete Scout?" });
  await waitFor(() => expect(within(again).queryByText("…")).toBeNull());
  await user.type(within(again).getByRole("textbox"), "delete{Enter}");
  await until(() => !isOpen());
  expect([names(), router.state.location.pathname]).toEqual([["Tolv", "Keeper"], "/workspace/chat"]);
});

async function openNewAgent({ user, go }: Pick<Awaited<ReturnType<typeof openSettingsOf>>, "user" | "go">) {
  await go("Tolv. Choose another agent");
  await user.click(await screen.findByRole("option", { name: "New agent" }));
  return screen.findByRole("dialog", { name: "New agent" });
}

test("a new agent is made, shown and talked with", async () => {
  const { user, go, router } = await openSettingsOf("main");
  const dialog = await openNewAgent({ user, go });
  await user.type(within(dialog).getByRole("textbox", { name: "Name" }), "园丁{Enter}");
  await screen.findByRole("button", { name: "园丁. Choose another agent" });
  const made = useWorkspaceStore.getState().agents.at(-1);
  await until(() => router.state.location.pathname === `/workspace/chat/${made?.id}`);
  expect(made?.name).toBe("园丁");
});

test("a new agent that comes late ends the form with which it was ordered", async () => {
  const { device, user, go } = await openSettingsOf("main");
  const dialog = await openNewAgent({ user, go });
  await user.type(within(dialog).getByRole("textbox", { name: "What it should do" }), "Knows the beds ");
  // The device makes it, and nobody hears of that until the form looks after it.
  device.fail("POST /api/v1/agent/agents", "lost-answer");
  device.fail("POST /api/v1/agent/agents", "lost-answer");
  await user.type(within(dialog).getByRole("textbox", { name: "Name" }), "Gardener{Enter}");
  await screen.findByRole("button", { name: "Gardener. Choose another agent" });
  await waitFor(() => expect(screen.queryByRole("dialog", { name: "New agent" })).toBeNull());
  expect(screen.getByRole<HTMLTextAreaElement>("textbox", { name: "What it should do" }).value).toBe("Knows the beds");
});

test("what an agent should do can be read, changed, and taken away again", async () => {
  const { user, go, isOpen } = await openSettingsOf("keeper");
  const client = getCurrentLocalServerClient()!;
  const stored = async () => (await client.getAgent("keeper")).description ?? "";
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "What it should do" });
  expect(field.value).toBe(await stored());
  await user.clear(field);
  await user.type(field, "Looks after the house ");
  await go("Save");
  await screen.findByText("Saved");
  expect(await stored()).toBe("Looks after the house");
  await waitFor(() => expect(field.value).toBe("Looks after the house"));
  await user.clear(field);
  await user.keyboard("{Escape}");
  await go("Save and leave");
  await until(() => !isOpen());
  expect(await stored()).toBe("");
});

test("whoever comes back from the messengers is where they were", async () => {
  const { user, go, isOpen, router } = await openSettingsOf("main");
  await go("Tolv. Choose another agent");
  await user.click(await screen.findByRole("option", { name: "Keeper" }));
  await go("Memory");
  await go("Messengers");
  await until(() => router.state.location.searchStr.includes("settings=im"));
  await until(() => !document.querySelector("[data-pane]"));
  await router.navigate({ to: ".", search: {} });
  await until(isOpen);
  await screen.findByRole("button", { name: "Keeper. Choose another agent" });
  await screen.findByRole("heading", { name: "Memory" });
});

test("the form of a new agent that was left without saving begins empty, and then closes without a question", async () => {
  const { user, go } = await openSettingsOf("main");
  const open = async () => {
    await go("Tolv. Choose another agent");
    await user.click(await screen.findByRole("option", { name: "New agent" }));
    const dialog = await screen.findByRole("dialog", { name: "New agent" });
    const cancel = () => user.click(within(dialog).getByRole("button", { name: "Cancel" }));
    return { cancel, words: within(dialog).getByRole<HTMLTextAreaElement>("textbox", { name: "What it should do" }) };
  };
  const first = await open();
  await user.type(first.words, "Looks after the garden");
  await first.cancel();
  const question = await screen.findByRole("alertdialog", { name: "Close without saving?" });
  await user.click(within(question).getByRole("button", { name: "Close" }));
  await waitFor(() => expect(screen.queryByRole("dialog", { name: "New agent" })).toBeNull());
  const { words, cancel } = await open();
  expect(words.value).toBe("");
  await cancel();
  await waitFor(() => expect(screen.queryByRole("dialog", { name: "New agent" })).toBeNull());
});

test("a skill is found, opened and switched for this agent alone, and the chat agrees", async () => {
  const { user, go } = await openSettingsOf("keeper");
  await go("Skills");
  await user.type(await screen.findByRole("textbox", { name: "Search skills" }), "photo");
  await user.click(await screen.findByRole("switch", { name: "Type plates" }));
  await screen.findByRole("switch", { name: "Type plates", checked: false });
  const client = getCurrentLocalServerClient()!;
  const skills = readLocalSkills((await client.getLocalSkillsInventory()).items);
  const offered = (agent: string) => communitySkillsForAgent(skills, agent).some(({ slug }) => slug === "type-plates");
  expect([offered("main"), offered("keeper")]).toEqual([true, false]);
  expect(consumeAgentNewSessionMark("keeper")).toBe(false);
  await user.click(screen.getByRole("switch", { name: "Type plates" }));
  await screen.findByRole("switch", { name: "Type plates", checked: true });
  expect(consumeAgentNewSessionMark("keeper")).toBe(true);
  await go("Type plates");
  await user.click(await screen.findByRole("button", { name: /二零二七/ }));
  await screen.findByText("新的一年，从一张清单开始。", { exact: false });
});

test("an agent that was given one account of a service can have all again, or another one when it is gone", async () => {
  const { user, go } = await openSettingsOf("main");
  await go("Connections");
  const bound = async () =>
    (await listAgentConnectorPolicies("main")).map(({ connection_id: id }) => id).filter(Boolean);
  const choose = async (before: string, next: string) => {
    await go(`Gmail account: ${before}`);
    await user.click(await screen.findByRole("option", { name: next }));
    await screen.findByRole("button", { name: `Gmail account: ${next}` });
  };
  await choose("All accounts", "robin.vale@example.com");
  expect(await bound()).toHaveLength(1);
  await choose("robin.vale@example.com", "All accounts");
  expect(await bound()).toEqual([]);
  await choose("All accounts", "robin.vale@example.com");
  await revokeConnectorAccount((await bound())[0] ?? "");
  await loadConnectorCatalogue();
  await go("Gmail account: Choose");
  await user.click(await screen.findByRole("option", { name: "parents.class2b@example.com" }));
  await screen.findByRole("switch", { name: "Use Gmail", checked: true });
});

test("however quickly actions are switched off, each of them is", async () => {
  const { user, go } = await openSettingsOf("main");
  await go("Connections");
  await go("What Gmail may be used for: 3 of 3 actions allowed");
  for (const name of ["Search mail", "Read mail", "Send mail"])
    await user.click(screen.getByRole("switch", { name: `${name}, Gmail` }));
  await screen.findByText("0 of 3 actions allowed");
});

test("rights belong to one agent, and those that aren’t known can’t be changed", async () => {
  const { home, user, go } = await openSettingsOf("main");
  await go("Connections");
  await go("What Google Calendar may be used for: 2 of 2 actions allowed");
  await user.click(await screen.findByRole("switch", { name: "Create event, Google Calendar" }));
  await screen.findByText("1 of 2 actions allowed");
  const policies = await listAgentConnectorPolicies("main");
  expect(policies.filter(({ connection_id: id }) => id)).toMatchObject([
    { agent_id: "main", provider_id: "google-calendar", enabled: true, disabled_tools: ["create_event"] },
  ]);
  // An agent that was refused names the tool with its service.
  expect(isKnownToBeAllowed("main", "google_calendar", "google_calendar.create_event")).toBe(false);
  await letAgentUseConnector("main", "google-calendar", "google_calendar_create_event");
  expect(isKnownToBeAllowed("main", "google-calendar", "create_event")).toBe(true);

  home.clouds.Global.fail("GET /agent/v1/api/connectors/policies/scout", { code: "unavailable", reason: "DOWN" });
  await go("Tolv. Choose another agent");
  await user.click(await screen.findByRole("option", { name: "Scout" }));
  await screen.findByText(/Couldn’t load what Scout may use/);
  expect([screen.queryAllByRole("switch"), screen.queryByText("1 of 2 actions allowed")]).toEqual([[], null]);
  await go("Try again");
  const calendar = await screen.findByRole("switch", { name: "Use Google Calendar" });
  expect(calendar.getAttribute("aria-checked")).toBe("true");
});

test.each([
  ["Keeper", "Personality", "Hm, You"],
  ["New agent", "What it should do", "Hm, "],
])("what is written elsewhere stays when an agent has been deleted: %s", async (place, name, written) => {
  const { device, home, user, go, isOpen } = await openSettingsOf("scout");
  await go("Delete Scout");
  const question = await screen.findByRole("alertdialog", { name: "Delete Scout?" });
  await waitFor(() => expect(within(question).queryByText("…")).toBeNull());
  device.fail("DELETE /api/v1/agent/agents/scout", { hold: "deletion" });
  await user.type(within(question).getByRole("textbox"), "delete{Enter}");
  await home.world.holds.held("deletion");
  await go("Scout. Choose another agent");
  await user.click(await screen.findByRole("option", { name: place }));
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name });
  await user.type(field, "Hm, ", { initialSelectionStart: 0, initialSelectionEnd: 0 });
  const success = vi.spyOn(notify, "success");
  onTestFinished(() => success.mockRestore());
  home.world.holds.release("deletion");
  await until(() => success.mock.calls.length);
  expect([isOpen(), field.isConnected, field.value.slice(0, 7)]).toEqual([true, true, written]);
});

test("another device that comes while an agent's settings are open keeps its own agents as they are", async () => {
  const { home, user, go } = await openSettingsOf("scout");
  await screen.findByRole("textbox", { name: "Name" });
  await go("Delete Scout");
  const question = await screen.findByRole("alertdialog", { name: "Delete Scout?" });
  await waitFor(() => expect(within(question).queryByText("…")).toBeNull());
  await user.type(within(question).getByRole("textbox"), "delete");

  const other = home.devices[1]!;
  const agents = ["main", "scout"].map((id) => ({ id, name: id }));
  other.fail("GET /api/v1/agent/agents", { status: 200, json: { code: 200, data: { agents } } });
  other.lan = true;
  await turnTo(other);
  await useWorkspaceStore.getState().fetchAgents();
  expect(useWorkspaceStore.getState().agents.map(({ id }) => id)).toEqual(["main", "scout"]);
  await user.keyboard("{Enter}");
  await screen.findByText(/Scout.* couldn’t be deleted/);
  await user.type(await screen.findByRole("textbox", { name: "Name" }), " the second");
  await go("Save");
  await screen.findByText(/isn’t saved|couldn’t/i, { selector: "[id]" });
  const reached = home.world.journal.entries.filter(({ at }) => at === other.sn);
  const changes = reached.filter(({ method, path }) => method !== "GET" && path?.startsWith("/api/v1/agent/agents"));
  expect(changes).toEqual([]);
});
