import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { fetchCreditUpgradeQuote } from "#src/services/payments/quotes.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { CreditCalculationBasis } from "./credit-calculation-basis.tsx";

test("who upgrades can read how the worth of the present plan was worked out", async () => {
  onTestFinished(cleanup);
  const { book } = await payingPage("CN");
  const now = Date.now() / 1000;
  Object.assign(book.plan!, { code: "home", cycle: "monthly", startsAt: now - 15 * 86_400, endsAt: now + 15 * 86_400 });
  const quote = await fetchCreditUpgradeQuote("family", undefined, true);
  expect(quote.basis).toEqual({ sourceValue: 6800, remainingCredits: 500, sourceTotalCredits: 1000 });
  render(<CreditCalculationBasis {...quote.basis!} currency={quote.currency} />);
  fireEvent.click(screen.getByRole("button", { name: "How this is worked out" }));
  const { textContent } = await screen.findByRole("tooltip");
  expect(textContent).toBe("You paid ¥68 for your current plan.500 of its 1,000 credits are left.");
});
