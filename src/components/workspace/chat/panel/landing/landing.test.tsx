import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { LandingStarts } from "./landing.tsx";

afterEach(cleanup);

test("a suggestion that is pressed twice at once begins one chat, and works again afterwards", async () => {
  const sent: PromiseWithResolvers<void>[] = [];
  render(
    <LandingStarts
      onPlan={() => {}}
      onPrompt={() => {
        const sending = Promise.withResolvers<void>();
        sent.push(sending);
        return sending.promise;
      }}
    />,
  );
  const press = () => screen.getAllByRole("button")[0]!.click();
  press();
  press();
  expect(sent).toHaveLength(1);
  sent[0]!.resolve();
  await sent[0]!.promise;
  await Promise.resolve();
  press();
  expect(sent).toHaveLength(2);
});
