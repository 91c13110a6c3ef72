import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { AboveComposer } from "./above-composer.tsx";

test("what is said of the waiting messages goes with their conversation", () => {
  const message: Message = { id: "m", role: "user", content: "And then?", createdAt: "2026-01-01T00:00:00Z" };
  const shown = (conversationId: string, waiting: Message[]) => (
    <KitProvider>
      <AboveComposer
        agent={{ id: "main", name: "Tolv" }}
        conversationId={conversationId}
        waiting={waiting}
        onEdit={() => {}}
      />
    </KitProvider>
  );
  const { rerender } = render(shown("one", [message]));
  expect(screen.getByText("Waiting messages: 1")).toBeTruthy();
  rerender(shown("two", []));
  expect(screen.queryByText("Waiting messages: 1")).toBeNull();
});
