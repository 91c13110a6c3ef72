import { expect, test } from "vitest";
import { tokenStorage } from "#src/utils/session/index.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { clearAllAuthState, loginWithAuthProxy } from "./account/index.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";

beginWithoutAccount();

test("whatever request of a sign-in is lost, who isn't signed in is told so", async () => {
  const begin = async () => {
    clearAllAuthState();
    resetQcapSession();
    const { world } = await cloudForTest();
    return {
      world,
      play: () => loginWithAuthProxy("demo@example.com", "tolv-demo-1"),
      wrong: (failure: unknown) =>
        (failure === undefined) === tokenStorage.hasSession()
          ? undefined
          : failure === undefined
            ? "it says that it worked"
            : "it says that it failed",
    };
  };
  expect(await eachCut(begin)).toEqual([]);
});

/** An upload, and what its user does when it fails. */
const upload = (whenFailed: "looks" | "repeats") => async () => {
  const { client, world } = await clientForTest();
  const send = () => client.uploadFile("/docs", new File(["Grüße"], "a.txt"));
  const list = async () => (await client.getFileList("/docs")).content;
  /** The look itself may be what is lost. */
  const stored = () => list().catch(() => list().catch(() => []));
  return {
    world,
    play: () => send().catch(async () => (whenFailed === "looks" && (await stored()).length ? undefined : send())),
    wrong: async () => {
      const sizes = (await stored()).map(({ size }) => size);
      return sizes.join() === "7" ? undefined : `${sizes.length} files`;
    },
  };
};

test("an upload whose answer is lost is there once for who looks first, and twice for who only repeats it", async () => {
  expect(await eachCut(upload("looks"))).toEqual([]);
  expect(await eachCut(upload("repeats"))).toEqual([
    "POST /api/v1/file/upload, its answer lost: 2 files",
    "POST /api/v1/file/upload, given up on: 2 files",
  ]);
});
