import { act, fireEvent, render, screen, within } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { draftsForTest } from "#test/support/drafts-for-test.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { OfficeHud, useOfficeWindows } from "./office-hud.tsx";

const agents = ["Tolv", "Keeper"].map(
  (name): OfficeAgent => ({ id: name, name, accent: "#888888", characterProfileId: "a", state: "idle" }) as OfficeAgent,
);
function Office() {
  return (
    <OfficeHud
      agents={agents}
      isActive
      windows={useOfficeWindows()}
      onOpenChat={() => {}}
      command={null}
      onCommandEnd={() => {}}
    />
  );
}
const rowOf = (name: string) => document.querySelector(`[data-office-activity-dock] [data-office-answers-of=${name}]`)!;
function openBoth(width: number) {
  const { innerWidth } = window;
  onTestFinished(() => {
    window.innerWidth = innerWidth;
    useChatStore.setState(useChatStore.getInitialState(), true);
  });
  window.innerWidth = width;
  draftsForTest();
  render(<Office />);
  for (const { id } of agents) fireEvent.click(rowOf(id));
}

test("whoever presses an agent types to it, also when its window is open already", () => {
  openBoth(1400);
  const writesTo = () => document.activeElement?.getAttribute("aria-label");
  const seen = [writesTo()];
  for (const name of ["Tolv", "Tolv", "Keeper"]) {
    act(() => (document.activeElement as HTMLElement).blur());
    fireEvent.click(rowOf(name));
    seen.push(writesTo());
  }
  expect(seen).toEqual(["Keeper", "Tolv", "Tolv", "Keeper"].map((name) => `Write to ${name}`));
});

test("a failure that nobody has seen is told until its agent's window is open", () => {
  openBoth(1000);
  const row = { title: "Bills", updatedAt: 1, lastMessage: "The bill is", isRead: false, ending: "replyFailed" };
  act(() =>
    useChatStore.setState({
      conversationsByAgent: { Tolv: [{ id: "morvane:u1:Tolv:a", agentId: "Tolv", ...row } as Conversation] },
    }),
  );
  const told = () => rowOf("Tolv").textContent;
  const roster = within(screen.getByRole("region", { name: "Office" }));
  expect([told(), roster.getByRole("button", { name: "Tolv" })]).toEqual([
    "TolvCouldn’t finish",
    expect.toSatisfy((button: HTMLElement) => {
      const described = document.getElementById(button.getAttribute("aria-describedby")!);
      return described?.textContent === "Couldn’t finish";
    }),
  ]);
  fireEvent.click(rowOf("Tolv"));
  expect(told()).toBe("TolvFree");
});

test("who looks into another window goes on writing where they were, until they press its message box", () => {
  openBoth(1400);
  const box = () => screen.getByRole("textbox");
  const tolv = within(screen.getByRole("dialog", { name: "Tolv" }));
  const before = box();
  fireEvent.pointerDown(tolv.getByRole("region"));
  act(() => tolv.getByRole("button", { name: "Close" }).focus());
  expect([box(), box().getAttribute("aria-label")]).toEqual([before, "Write to Keeper"]);
  fireEvent.click(tolv.getByRole("button", { name: "Write to Tolv" }));
  expect([document.activeElement, box().getAttribute("aria-label")]).toEqual([box(), "Write to Tolv"]);
});

test("where only one window has room, what the others would show is still news", () => {
  openBoth(1000);
  const news = { title: "Tides", updatedAt: 1, lastMessage: "High tide at 14:10.", isRead: false };
  act(() =>
    useChatStore.setState({
      conversationsByAgent: { Tolv: [{ id: "morvane:u1:Tolv:a", agentId: "Tolv", ...news }] },
    }),
  );
  expect(screen.getAllByRole("dialog").map((dialog) => dialog.getAttribute("aria-label"))).toEqual(["Keeper"]);
  expect(rowOf("Tolv").textContent).toContain("High tide");
});
