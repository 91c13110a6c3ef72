import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { readCustomConnection } from "#src/services/connectors/custom/records.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { Publication } from "./publication.tsx";

test("a connection that was published without an answer is told as such, and a refusal as one", async () => {
  const { home } = await signedInPage();
  const cloud = home.clouds.Global;
  const garden = { kind: "custom_api", name: "Garden", base_url: "https://garden.example" };
  const owner = cloud.account("demo@example.com")?.id ?? "";
  const saved = cloud.saveOwnConnection(owner, garden, { id: undefined, key: undefined });
  await renderInRouter(<Publication connection={readCustomConnection(saved)!} />);
  cloud.fail("POST /agent/v1/api/connectors/custom-connections/:id/publications", "lost-answer");
  await userEvent.click(await screen.findByRole("button", { name: "Publish" }));
  await screen.findByText("It’s being reviewed.");
  expect(screen.queryByText(/^That didn’t work/)).toBeNull();
  // Somebody has just accepted it.
  cloud.reviewPublications("published");
  await userEvent.click(screen.getByRole("button", { name: "Withdraw" }));
  await screen.findByText(/^That didn’t work/);
});
