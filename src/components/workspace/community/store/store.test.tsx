import { screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { useCommunityCatalog } from "#src/stores/community/catalogue.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { until } from "#test/support/until.ts";
import { StoreRoute } from "./store-route.tsx";

const LIST = "GET /agent/v1/api/orvell/shares";

async function openStore() {
  const { home } = await signedInPage();
  onTestFinished(() => useCommunityCatalog.setState(useCommunityCatalog.getInitialState(), true));
  await renderInRouter(<StoreRoute />, "/workspace/store");
  await screen.findByRole("button", { name: /^A cabin to lend/ });
  return { home, user: userEvent.setup(), names: () => screen.getAllByRole("article").length };
}

test("the first 30 templates are shown; one that was taken down shows nothing of itself", async () => {
  const { user, names } = await openStore();
  expect(names()).toBe(30);
  await user.click(screen.getByRole("button", { name: /^Family cookbook/ }));
  const detail = await screen.findByRole("dialog", { name: "Family cookbook" });
  const figures = await within(detail).findAllByRole("definition");
  expect(figures.map(({ textContent }) => textContent)).toEqual(["Morvane", "v1.1", "24K"]);
  await user.keyboard("{Escape}");
  await user.click(screen.getByRole("button", { name: /^Street party/ }));
  const refusal = await screen.findByRole("alert");
  expect(refusal.textContent).toBe("This template was taken downIt broke the rules of the store.Back");
});

test("an older search never takes the place of a newer one", async () => {
  const { home, names } = await openStore();
  const { loadList } = useCommunityCatalog.getState();
  home.clouds.Global.fail(LIST, { hold: "older" });
  const older = loadList({ agent_form: "site", q: "bakery" });
  await home.world.holds.held("older");
  await loadList({ agent_form: "site", q: "wedding" });
  home.world.holds.release("older");
  await older;
  await until(() => names() === 1);
  expect(screen.getByRole("article").textContent).toContain("Wedding with answers");
});
