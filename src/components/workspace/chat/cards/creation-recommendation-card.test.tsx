import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import type { ActionAttempt } from "#src/services/local-server/creation/attempts.ts";
import type { CreationRecommendationEnvelope } from "#src/services/local-server/creation/payload.ts";
import { CreationRecommendationCard } from "./creation-recommendation-card.tsx";

afterEach(cleanup);

const recommendation: CreationRecommendationEnvelope = {
  version: 1,
  type: "creation_recommendation",
  proposalId: "p1",
  expiresAt: 4_000_000_000,
  creationType: "task",
  title: "Heating report",
  reason: "You ask every Friday.",
  dedupKey: "friday",
  confidence: 1,
  evidenceTurnIds: [],
  actionReceipts: true,
};

test("an answer is sent once and shows what became of it", async () => {
  const sent = Promise.withResolvers<void>();
  const onCreate = vi.fn(() => sent.promise);
  const card = (attempt?: ActionAttempt) => (
    <CreationRecommendationCard
      recommendation={recommendation}
      attempt={attempt}
      onCreate={onCreate}
      onDismiss={() => Promise.resolve()}
    />
  );
  const { rerender } = render(card());
  await userEvent.dblClick(screen.getByRole("button", { name: "Create it" }));
  expect(onCreate).toHaveBeenCalledTimes(1);
  sent.resolve();
  expect((await screen.findByRole("status")).textContent).toBe("Sent. The agent hasn’t answered yet.");
  rerender(card({ proposalId: "p1", action: "create", index: 4, status: "done" }));
  expect(screen.getByRole("status").textContent).toBe("The agent is on it.");
  expect(screen.queryByRole("button")).toBeNull();
});

test("an answer that couldn't be sent can be given again", async () => {
  const onSetMuted = vi.fn(() => Promise.reject(new Error("away")));
  render(
    <CreationRecommendationCard
      recommendation={recommendation}
      attempt={{ proposalId: "p1", action: "mute_session", index: 2, status: "done" }}
      onCreate={() => Promise.resolve()}
      onDismiss={() => Promise.resolve()}
      onSetMuted={onSetMuted}
    />,
  );
  await userEvent.click(screen.getByRole("button", { name: "Allow suggestions again" }));
  expect(onSetMuted.mock.calls).toEqual([[false]]);
  expect(screen.getByRole("status").textContent).toBe("That couldn’t be sent. Try again.");
  expect(screen.getByRole("button", { name: "Allow suggestions again" })).toHaveProperty("disabled", false);
});
