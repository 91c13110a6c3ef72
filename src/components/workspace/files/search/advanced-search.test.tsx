import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { AdvancedSearchOverlay } from "./advanced-search.tsx";

test("the hit that was gone to stays marked when others come above it", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  const meanings = Promise.withResolvers<unknown>();
  const searched = {
    ...client,
    streamSearchFiles: async (_search: unknown, { onHit }: { onHit: (item: unknown) => void }) => {
      for (const name of ["a.txt", "b.txt"]) onHit({ path: `/${name}`, filename: name, file_type: 10, size: 1 });
      return { truncated: false };
    },
    aiSearchByIndex: () => meanings.promise,
  } as unknown as typeof client;
  const nothing = () => {};
  render(
    <KitProvider>
      <AdvancedSearchOverlay
        client={searched}
        initialKeyword="txt"
        folder={null}
        verifyExternalMedia={async () => true}
        isExcludedNow={() => false}
        onOpenFolder={nothing}
        onAsk={nothing}
        onClose={nothing}
      />
    </KitProvider>,
  );
  await screen.findByRole("option", { name: "b.txt" });
  fireEvent.keyDown(screen.getByRole("combobox"), { key: "ArrowDown" });
  const marked = () => screen.getByRole("option", { selected: true }).getAttribute("aria-label");
  expect(marked()).toBe("b.txt");
  await act(async () => meanings.resolve({ hits: [{ path: "/c.txt", name: "c.txt" }] }));
  await screen.findByRole("option", { name: "c.txt" });
  expect(marked()).toBe("b.txt");
  // The field names the lists, and they hold nothing but hits.
  const lists = screen.getAllByRole("listbox");
  expect(screen.getByRole("combobox").getAttribute("aria-controls")).toBe(lists.map(({ id }) => id).join(" "));
  expect(
    lists.map((list) => [list.getAttribute("aria-label"), [...list.children].map((one) => one.getAttribute("role"))]),
  ).toEqual([
    ["Similar in meaning", ["option"]],
    ["With these words", ["option", "option"]],
  ]);
});
