import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { loadCustomConnections } from "../sources.ts";

test("after the last MCP server was deleted the device hears that there is none", async () => {
  const { asked } = await connectedPage();
  const heard = () => asked().filter((line) => line.includes("/custom-local/catalog ")).length;
  await loadCustomConnections();
  expect(heard()).toBe(0);
  await loadCustomConnections({ hasDeleted: true });
  expect(heard()).toBe(1);
});
