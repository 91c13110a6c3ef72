import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { Balance } from "./balance.tsx";

test("a month's credits that end on two days are told with both", async () => {
  onTestFinished(cleanup);
  const monthly = (left: number, expire_at: string) => ({
    type: "monthly",
    amount_initial: 1000,
    amount_remaining: left,
    expire_at,
  });
  const pools = [monthly(300, "2030-05-20T12:00:00Z"), monthly(200, "2030-05-04T12:00:00Z")];
  render(<Balance snapshot={{ pools } as never} subscription={null} allowance={undefined} />);
  expect(screen.queryByText(/^They expire on/)).toBeNull();
  await userEvent.click(screen.getByRole("button", { name: "When they expire" }));
  expect(screen.getAllByRole("listitem").map(({ textContent }) => /^\d+/.exec(textContent)?.[0])).toEqual([
    "200",
    "300",
  ]);
});

test("whoever has used up the free month reads when new credits come", () => {
  onTestFinished(cleanup);
  const free = { monthlyFree: true, monthlyFreeAllowance: 1000, monthlyExpiresAt: "2030-05-04T12:00:00.000Z" };
  render(<Balance snapshot={{ pools: [], ...free } as never} subscription={null} allowance={undefined} />);
  expect(screen.getByText(/^New credits on/).getAttribute("datetime")).toBe(free.monthlyExpiresAt);
});
