import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { browserHostPartitionName } from "#shared/pc-node.ts";

const partitionOf = (owner: string) => browserHostPartitionName(createHash("sha256").update(owner).digest("hex"));
const [ADA, BOB] = [partitionOf("ada"), partitionOf("bob")];
const SESSION = "morvane:u:a:1";
let commands = 0;
const command = (action: string, params: object = {}) => ({
  type: "command",
  v: 1,
  id: `command-${++commands}`,
  action,
  session_id: SESSION,
  deadline_ms: Date.now() + 60_000,
  params,
});

test("rights belong to the account that is signed in, and nothing outlives its session", async () => {
  const { host, open, foreign, asked } = hostForTest();
  const page = await open();
  const { browserHost, pcFileHost, accountSession } = page;
  const signIn = (ownerId: string, sessionEpoch: number) =>
    accountSession?.is?.({ state: "active", ownerId, sessionEpoch });
  const configure = (partition: string | null) => browserHost?.configureProfile?.({ partition });

  // Nobody is signed in.
  expect(await configure(ADA)).toBe(false);
  signIn("ada", 1);
  expect([await configure(BOB), await configure(ADA)]).toEqual([false, true]);
  await expect(pcFileHost?.status?.({ partition: BOB })).rejects.toThrow("this account isn't signed in here");

  const creation_id = (await browserHost?.requestGuestCreation?.({ session_id: "morvane:u:a:1", partition: ADA }))!;
  const web_contents_id = await browserHost?.guestAttached?.(creation_id);
  const registration = { creation_id, session_id: "morvane:u:a:1", web_contents_id };
  expect(await browserHost?.registerGuest?.({ ...registration, web_contents_id: 99 })).toBe(false);
  expect(await browserHost?.registerGuest?.(registration)).toBe(true);
  expect(await browserHost?.registerGuest?.(registration)).toBe(false);
  const guest = foreign[0]!.pages[0]!;
  expect(foreign[0]!.name).toBe(ADA);

  const folder = join(host.folder, "letters");
  mkdirSync(folder);
  writeFileSync(join(folder, "note"), "for agents");
  const read = (partition: string) => pcFileHost?.executeCommand?.(command("file.list"), partition);
  expect(await read(ADA)).toMatchObject({ success: false, code: "pc_file_unauthorized" });

  // A command under way when the account changes tells its device nothing.
  const answer = Promise.withResolvers<object>();
  guest.answers.set("Page.getNavigationHistory", () => answer.promise);
  const running = browserHost?.executeCommand?.(command("back"), ADA);
  await expect.poll(() => guest.closed).toBe(false);
  signIn("bob", 2);
  answer.resolve({ currentIndex: 0, entries: [{ id: 1, url: "https://private.example", title: "Private" }] });
  expect(await running).toMatchObject({ success: false, code: "pc_account_changed" });
  await expect.poll(() => guest.closed).toBe(true);
  expect(await read(ADA)).toMatchObject({ success: false, code: "pc_account_changed" });
  expect(await configure(ADA)).toBe(false);
  // Nor does what its agents' pages have kept.
  expect(asked.filter(({ what }) => what === "forget unseen").map(({ value }) => value)).toEqual([ADA]);
});

test("what agents' pages have kept goes with a sign-out, and not with a session that has ended by itself", async () => {
  const { open, asked } = hostForTest();
  const { accountSession } = await open();
  const signedOut = (sessionEpoch: number) => accountSession?.is?.({ state: "signed-out", sessionEpoch });
  const signIn = (sessionEpoch: number) => accountSession?.is?.({ state: "active", ownerId: "ada", sessionEpoch });
  const forgotten = () => asked.filter(({ what }) => what === "forget unseen").map(({ value }) => value);
  signIn(1);
  signedOut(2);
  signIn(3);
  expect(forgotten()).toEqual([]);
  await accountSession?.leave?.("ada");
  signedOut(4);
  expect(forgotten()).toEqual([ADA]);
});

test("who stops an agent stops what it does in its page, and the page stays", async () => {
  const { host, desktopOf, foreign, asked } = hostForTest({ offers: ["tray"] });
  const window = host.main.open();
  const { browserHost, accountSession } = await desktopOf(window);
  accountSession?.is?.({ state: "active", ownerId: "ada", sessionEpoch: 1 });
  await browserHost?.configureProfile?.({ partition: ADA });
  const creation_id = (await browserHost?.requestGuestCreation?.({ session_id: SESSION, partition: ADA }))!;
  const web_contents_id = await browserHost?.guestAttached?.(creation_id);
  await browserHost?.registerGuest?.({ creation_id, session_id: SESSION, web_contents_id });
  const guest = foreign[0]!.pages[0]!;
  guest.answers.set("Page.navigate", () => new Promise(() => {}));
  const running = browserHost?.executeCommand?.(command("navigate", { url: "https://garden.example/" }), ADA);
  const steps = () => asked.flatMap(({ what, value }) => (what === "foreign command" ? JSON.stringify(value) : []));
  await expect.poll(() => steps().join()).toContain("Page.navigate");
  // Out of sight, the page still leads the agent here.
  window.show();
  expect([await window.close(), window.closed, window.state.visible]).toEqual([false, false, false]);
  browserHost?.stopSessions?.(["morvane:u:a:2", SESSION]);
  expect(await running).toMatchObject({ success: false, code: "pc_turn_stopped" });
  expect(guest.closed).toBe(false);
  browserHost?.close?.(SESSION);
  await expect.poll(() => guest.closed).toBe(true);
  expect(await window.close()).toBe(true);
});

test("agents ask again for an address of the home once this computer was disconnected", async () => {
  const { open, asked, answers, foreign } = hostForTest();
  const { browserHost, pcFileHost, accountSession } = await open();
  accountSession?.is?.({ state: "active", ownerId: "ada", sessionEpoch: 1 });
  await browserHost?.configureProfile?.({ partition: ADA });
  const look = async () => {
    const creation_id = (await browserHost?.requestGuestCreation?.({ session_id: SESSION, partition: ADA }))!;
    await browserHost?.guestAttached?.(creation_id);
    answers.message.splice(0, Infinity, 1);
    const sees = async () => foreign.at(-1)?.allows("http://192.168.7.1/");
    return [await sees(), await sees(), asked.filter(({ what }) => what === "message").length];
  };
  const before = await look();
  await pcFileHost?.enable?.({ partition: ADA, enabled: false });
  expect([before, await look()]).toEqual([
    [true, true, 1],
    [true, true, 2],
  ]);
});
