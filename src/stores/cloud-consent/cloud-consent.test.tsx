import { expect, test } from "vitest";
import { eachCut } from "#test/support/each-cut.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import { authorizeCloudModel, revokeCloudModel } from "./index.ts";

beginWithoutAccount();

const allow = () => authorizeCloudModel("2026-10");

test.each([
  ["yes", revokeCloudModel, allow, true],
  ["no", allow, revokeCloudModel, false],
])("whatever answer to a %s is lost, the user hears what the cloud has", async (_, before, play, isYes) => {
  const wrong = await eachCut(async () => {
    const { cloud, world } = await signedInCloud();
    await before();
    return {
      world,
      play,
      wrong: (failure) => {
        const isMade = (cloud.account("demo@example.com")?.cloudConsent !== undefined) === isYes;
        return isMade === (failure === undefined) ? undefined : `made: ${isMade}, and told otherwise`;
      },
    };
  });
  expect(wrong).toEqual([]);
});
