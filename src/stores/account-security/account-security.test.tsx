import { expect, onTestFinished, test, vi } from "vitest";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import { useAuthStore } from "../auth/index.ts";
import { AccountDeletion } from "./account-deletion.ts";
import { newAddressChange, type AddressChangeName } from "./address-change.ts";
import { keepEndingOwedSessions, useOthersEnding } from "./other-sessions.ts";
import { PasswordChange } from "./password-change.ts";
import type { ProvenChange } from "./proven-change.ts";

const email = "demo@example.com";
const password = "tolv-demo-1";
beginWithoutAccount();

async function signedIn(options?: Parameters<typeof signedInCloud>[0]) {
  const home = await signedInCloud(options);
  const others = [1, 2, 3].map(() => home.cloud.signIn(email));
  useAuthStore.setState({ isLoggedIn: true });
  const lastCode = () => home.cloud.outbox.at(-1)?.code ?? "";
  return { ...home, others, lastCode };
}

/** Presses again what hasn't led on, as people do. */
async function until(change: ProvenChange, step: string, press: () => Promise<void>) {
  for (let time = 0; time < 3 && change.state.getState().step !== step; time++) await press();
}

async function prove(change: ProvenChange, next: string) {
  change.open();
  await until(change, "methods", () => expect.poll(() => change.state.getState().step).toBe("methods"));
  if (!change.state.getState().channels.length) await change.restart();
  const channel = change.state.getState().channels.find(({ type }) => type === "password");
  if (channel) await change.choose(channel);
  await until(change, next, () => change.prove(password));
}

test.each<[AddressChangeName, string, (account: Record<string, unknown> | undefined) => boolean]>([
  ["phone", "+1 212 555 0100", (account) => account?.["phone"] === "+12125550100"],
  ["email", "New@Example.com ", (account) => account?.["email"] === "new@example.com"],
  ["recovery-email", "other@example.com", (account) => account?.["recoveryEmail"] === "other@example.com"],
])("a new %s holds whatever answer is lost, and the page says so", async (name, typed, holds) => {
  const wrong = await eachCut(async () => {
    const { cloud, world, lastCode } = await signedIn();
    const account = cloud.account(email);
    const change = newAddressChange(name);
    return {
      world,
      play: async () => {
        await prove(change, "target");
        await until(change, "target-code", () => change.sendTarget(typed));
        await until(change, "done", () => change.apply(lastCode()));
      },
      wrong: () => {
        const { step, problem } = change.state.getState();
        const codes = cloud.outbox.length;
        return step === "done" && holds(account) && codes === 1 ? undefined : `${step} ${problem?.what} ${codes} codes`;
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("a new password holds whatever answer is lost, and nobody else stays signed in", async () => {
  const wrong = await eachCut(async () => {
    const { cloud, world } = await signedIn();
    const change = new PasswordChange();
    return {
      world,
      play: async () => {
        await prove(change, "new-password");
        await until(change, "done", () => change.apply("a new one 2"));
      },
      wrong: () => {
        const { step, problem } = change.state.getState();
        const isNew = cloud.isPassword(email, "a new one 2");
        const left = cloud.sessionsOf(email).length;
        return step === "done" && isNew && left === 1
          ? undefined
          : `${step} ${problem?.what} ${isNew} ${left} sign-ins`;
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("whoever couldn't be signed out after a new password is so once the line is back", async () => {
  const { cloud } = await signedIn();
  const change = new PasswordChange();
  await prove(change, "new-password");
  // The first tries are lost, and so are those of the next start.
  for (const _ of [1, 2, 3, 4]) cloud.fail("POST /api/vorn/v1/me/sessions/bulk/revoke-others", "reset");
  await change.apply("a new one 2");
  expect(useOthersEnding.getState().state).toBe("failed");
  onTestFinished(keepEndingOwedSessions());
  await expect.poll(() => useOthersEnding.getState().state).toBe("failed");
  expect(cloud.sessionsOf(email)).toHaveLength(4);
  window.dispatchEvent(new Event("online"));
  await expect.poll(() => cloud.sessionsOf(email).length).toBe(1);
});

test.each([
  ["a reason that nobody knows", "SESSION_STORE_DOWN", "done"],
  ["a refusal", "PASSWORD_POLICY_VIOLATION", "new-password"],
])("a cloud that breaks with %s is asked whether the password is new", async (_, reason, step) => {
  const { cloud } = await signedIn();
  const change = new PasswordChange();
  await prove(change, "new-password");
  const { desktop } = globalThis;
  onTestFinished(() => void (globalThis.desktop = desktop));
  // The change is made, and what comes after it fails.
  const netFetch: NonNullable<NonNullable<typeof desktop>["netFetch"]> = async (request) => {
    const answer = await desktop!.netFetch!(request);
    const isLast = new URL(request.url).pathname.endsWith("/change-password/apply");
    return isLast ? { ...answer, status: 500, body: JSON.stringify({ code: "internal", reason }) } : answer;
  };
  globalThis.desktop = { ...desktop, netFetch };
  await change.apply("a new one 2");
  expect([change.state.getState().step, cloud.isPassword(email, "a new one 2")]).toEqual([step, true]);
});

test("a computer without room keeps nobody from a new password", async () => {
  const { cloud } = await signedIn();
  const change = new PasswordChange();
  await prove(change, "new-password");
  const onDisk = vi.spyOn(storage, "onDisk").mockRejectedValue(new Error("ENOSPC"));
  onTestFinished(() => onDisk.mockRestore());
  await change.apply("a new one 2").finally(fillStorage());
  expect(change.state.getState().step).toBe("done");
  expect([cloud.isPassword(email, "a new one 2"), cloud.sessionsOf(email).length]).toEqual([true, 1]);
});

test("a deleted account is gone whatever answer is lost, and the page signs out", async () => {
  const wrong = await eachCut(async () => {
    const { cloud, world } = await signedIn({ accounts: [{ identifier: email, password }] });
    const change = new AccountDeletion();
    return {
      world,
      play: async () => {
        await prove(change, "confirm");
        await until(change, "done", change.apply);
      },
      wrong: () => {
        const { step, problem } = change.state.getState();
        const isGone = cloud.account(email) === undefined;
        const isSignedOut = tokenStorage.getRefreshToken() === undefined;
        return step === "done" && isGone && isSignedOut
          ? undefined
          : `${step} ${problem?.what} ${isGone} ${isSignedOut}`;
      },
    };
  });
  expect(wrong).toEqual([]);
});

test.each([
  ["gone", undefined, 1, "1"],
  ["about to go", { status: 202, json: { code: "ok", data: {} } }, 0, "notes"],
])("of an account that is %s, the notes on this computer go only with it", async (_, answer, times, farewell) => {
  const { world } = await signedIn({ accounts: [{ identifier: email, password }] });
  const change = new AccountDeletion();
  await prove(change, "confirm");
  const owner = tokenStorage.getUserSub();
  const forgetAccount = vi.fn(async () => {});
  const before = globalThis.desktop;
  globalThis.desktop = { ...before, portableMemory: { forgetAccount } } as typeof before;
  onTestFinished(() => {
    globalThis.desktop = before;
    sessionStorage.clear();
  });
  world.refuses = ({ path }) => (path.endsWith("/deregister/confirm") ? answer : undefined);
  await change.apply();
  expect(change.state.getState().step).toBe("done");
  expect(forgetAccount.mock.calls).toEqual(Array.from({ length: times }, () => [owner]));
  expect(sessionStorage.getItem("morvane_account_deleted")).toBe(farewell);
});

test("nobody says that an account stays whose deletion got no answer", async () => {
  const { cloud } = await signedIn({ accounts: [{ identifier: email, password }] });
  const change = new AccountDeletion();
  await prove(change, "confirm");
  cloud.fail("POST /api/vorn/v1/account/deregister/confirm", "reset");
  await change.apply();
  expect(change.state.getState()).toMatchObject({ step: "confirm", problem: { what: "unconfirmed" } });
});

test("a recovery address that looks like the one before isn't told as set when nobody knows", async () => {
  const { cloud, lastCode } = await signedIn();
  const account = cloud.account(email)!;
  Object.assign(account, { recoveryEmail: "other@example.com" });
  const change = newAddressChange("recovery-email");
  await prove(change, "target");
  await change.sendTarget("otter@example.com");
  cloud.fail("POST /api/vorn/v1/*", "reset");
  await change.apply(lastCode());
  expect(change.state.getState()).toMatchObject({ step: "target-code", problem: { what: "unconfirmed" } });
});

test("a refusal is told as what it means", async () => {
  const { cloud } = await signedIn({ accounts: [{ identifier: email, password }] });
  const change = new AccountDeletion();
  const said = () => change.state.getState().problem?.what;
  cloud.fail("POST /api/vorn/v1/account/deregister/init", { code: "not_found", reason: "" });
  await change.restart();
  expect(said()).toBe("unsupported");
  await prove(change, "confirm");
  cloud.fail("POST /api/vorn/v1/account/deregister/confirm", { code: "conflict", reason: "LATER" });
  await change.apply();
  expect(said()).toBe("inProgress");
});

test.each([
  ["AUTH0018", "", "new-password", "policyViolation"],
  ["AUTH0020", "IAM_REQUEST_FAILED", "new-password", "unsupported"],
  ["AUTH0017", "", "methods", "invalidPassword"],
  ["bad_request", "INVALID_CODE", "methods", "invalidPassword"],
])("a new password that is refused with %s %s leaves a way on", async (code, reason, step, what) => {
  const { world } = await signedIn();
  const change = new PasswordChange();
  await prove(change, "new-password");
  world.refuses = ({ path }) =>
    path.endsWith("/change-password/apply") ? { status: 400, json: { code, reason } } : undefined;
  await change.apply("a new one 2");
  await expect.poll(() => change.state.getState()).toMatchObject({ step, busy: false, problem: { what } });
});
