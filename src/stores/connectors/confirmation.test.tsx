import { expect, test } from "vitest";
import { authorizeConnector, listConnectors } from "#src/services/connectors/cloud-api.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { ConnectorConfirmationManager } from "./confirmation.ts";

test("an account that shows up after nobody looks for it any more counts all the same", async () => {
  const { home } = await signedInPage();
  const cloud = home.clouds.Global;
  cloud.connectorTrouble.showsAtReading = 17;
  await authorizeConnector("trello", { accountSelection: "fresh" });
  cloud.answerConnecting("Robin");

  const manager = new ConnectorConfirmationManager(1);
  let account: unknown = "none yet";
  await new Promise<void>((resolve) => {
    void manager.confirm("trello", { providerId: "trello" }, resolve).then((found) => (account = found));
  });
  manager.observeCatalog(await listConnectors());
  expect(account).toBe("none yet");
  manager.observeCatalog(await listConnectors());
  await expect.poll(() => account).toMatchObject({ account_alias: "Robin", status: "active" });
});
