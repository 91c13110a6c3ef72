import { expect, test } from "vitest";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { getCloudForwardAuthToken } from "#src/services/local-server/auth/cloud-forward-token.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { forgetIdentities, vornAuthedQcapJSON } from "./index.ts";

test("where the cloud knows the device's key, the device gets what opens that device, and nothing of the account", async () => {
  const { home, device } = await signedInPage();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  const devices = (pinnedAccessToken?: string) =>
    vornAuthedQcapJSON("GET", "/api/vorn/v1/devices", { ...(pinnedAccessToken && { pinnedAccessToken }) }, false);
  expect(await devices()).toMatchObject({ total: 2 });
  for (const audience of ["vorn", "agent"] as const) {
    const given = await client.getCloudForwardAuthToken(false, audience);
    const own = await getCloudForwardAuthToken(false, audience);
    expect(given).not.toContain(own?.split(".")[2]);
    await expect(devices(given)).rejects.toMatchObject({ reason: "AUTH_TOKEN_INVALID" });
    const verdicts = home.devices.slice(0, 2).map(({ sn }) => home.clouds.Global.checkBearer(given, sn).verdict);
    expect(verdicts).toEqual([audience === "vorn" ? "owner" : "scope_insufficient", "token_missing"]);
  }
  await client.ensureAuth();
  expect(client.getAuthToken()).toBeDefined();

  // An older cloud names no key and could check nothing else than the token itself.
  forgetIdentities();
  expect(await client.getCloudForwardAuthToken(false, "vorn")).toBe(await getCloudForwardAuthToken(false, "vorn"));
});

test("the service that installs a device's firmware gets the token of an older sign-in that says who somebody is", async () => {
  await signedInPage();
  const access = tokenStorage.getAccessToken() ?? "";
  expect(await getCloudForwardAuthToken(false, "firmware")).toBe(access);
  tokenStorage.setTokens(access, tokenStorage.getRefreshToken() ?? "", "who-somebody-is", 3600);
  expect(await getCloudForwardAuthToken(false, "firmware")).toBe("who-somebody-is");
  // A renewed session has none any more.
  expect(await getCloudForwardAuthToken(true, "firmware")).not.toBe("who-somebody-is");
});
