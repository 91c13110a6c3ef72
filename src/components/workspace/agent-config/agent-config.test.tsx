import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { useAgentTexts } from "#src/stores/agent-texts/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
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
  await renderInRouter(<AgentConfigModal />, "/workspace/chat");
  const user = userEvent.setup();
  const go = async (name: string) => user.click(await screen.findByRole("button", { name }));
  const isOpen = () => useWorkspaceStore.getState().agentConfigModalOpen;
  return { ...page, user, go, isOpen, homes: page.device.agentHomes };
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
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "Character" });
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
