import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ChatCard, ChatCardActions } from "./chat-card.tsx";

afterEach(cleanup);

test("a card has only the parts that it is given", () => {
  const { container, rerender } = render(<ChatCard>Words</ChatCard>);
  expect([container.querySelector("header"), screen.queryByRole("button")]).toEqual([null, null]);
  rerender(<ChatCard title="Title" dismissAction={{ label: "Close it", onClick: () => {} }} />);
  expect([screen.getByRole("heading").textContent, screen.getByRole("button").title]).toEqual(["Title", "Close it"]);
});

test("a busy and a disabled action don't answer", () => {
  const pressed: string[] = [];
  const action = (label: string, more = {}) => ({ label, onClick: () => void pressed.push(label), ...more });
  render(<ChatCardActions actions={[action("a", { loading: true }), action("b", { disabled: true }), action("c")]} />);
  for (const button of screen.getAllByRole("button")) button.click();
  expect(pressed).toEqual(["c"]);
});
