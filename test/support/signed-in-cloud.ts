import { persistVornAuthBundle } from "#src/services/account/index.ts";
import { cloudForTest } from "./cloud.ts";

/** A simulated cloud, and a page that is signed in to it. */
export async function signedInCloud(options?: Parameters<typeof cloudForTest>[0]) {
  const home = await cloudForTest(options);
  /** Once more, as somebody does whose session has ended, or as somebody else. */
  const signIn = (identifier = "demo@example.com") => persistVornAuthBundle(home.cloud.signIn(identifier), true);
  signIn();
  return { ...home, signIn };
}
