import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { computersAtHome } from "./computers.tsx";
import type { Home, Opened } from "./kind.ts";

test("a computer keeps its name though another one has the same", async () => {
  const { client } = await clientForTest();
  const office = (node_id: string) => ({ node_id, name: "Office", platform: "windows" });
  const lists: Record<string, unknown> = { computers: { computers: [office("pc-00000001"), office("pc-00000002")] } };
  const home: Home = { here: undefined, of: ({ name }) => lists[name] as never, refresh: async () => {} };
  const [first] = computersAtHome.rows!(home);
  const { draw } = first!.opens as Opened;
  const around = { client, home, agent: undefined, origin: undefined, request: undefined };
  render(<KitProvider>{draw({ ...around, onShow: () => {}, onClose: () => {} })}</KitProvider>);
  expect(await screen.findByRole("dialog", { name: "Office · 00000001" })).toBeTruthy();
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Office");
});
