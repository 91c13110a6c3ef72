import { expect, test } from "vitest";
import { SIDECAR_STATUS, sidecarTaskView, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import { sidecarTaskToCenter } from "./task-records.ts";
import { type NoticeJournal, type NotificationScope, TransferNotices } from "./transfer-notices.ts";

const { Finish, Fail, Doing } = SIDECAR_STATUS;
const robin = { ownerId: "robin", sessionEpoch: 1 };
const viewOf = (id: string, status: string, finishedAt = 0): SidecarTaskView =>
  sidecarTaskView({ id, name: id, status, finishedAt, updatedAt: finishedAt })!;

/** What is told, and a file that outlives the host. */
function telling() {
  let kept: NoticeJournal | undefined;
  const journal = {
    read: () => kept,
    write: (next: NoticeJournal) => void (kept = structuredClone(next)),
    exists: () => true,
    remove: () => {},
  };
  let session: NotificationScope | "unknown" | undefined = robin;
  const told: string[] = [];
  const start = () =>
    new TransferNotices({
      journal,
      session: () => session,
      settled: (view) => sidecarTaskToCenter(view),
      notifyTask: ({ id, status, files, ownerId, source }) =>
        told.push([id, status, ...(files ? [`${files.here}/${files.wanted}`] : []), ownerId, source].join(" ")),
    });
  return { start, told, signIn: (next: typeof session) => void (session = next) };
}

test("each end is told once to the account that began it, also after restarts", async () => {
  const { start, told, signIn } = telling();
  let notices = start();
  await notices.beginning(robin, async (named) => {
    // Small files have arrived before the answer that names their task.
    notices.see(viewOf("a", Finish, 10), "live");
    named("a");
  });
  await notices.beginning(robin, async (named) => named("b"));
  notices.see(viewOf("a", Finish, 10), "live");
  notices.see(viewOf("b", Doing), "live");
  expect(told).toEqual(["a completed robin live"]);

  signIn("unknown");
  notices = start();
  notices.see(viewOf("b", Fail, 20), "recovery");
  expect(told).toHaveLength(1);
  signIn(robin);
  for (const id of ["a", "b"]) notices.see(viewOf(id, id === "a" ? Finish : Fail, id === "a" ? 10 : 20), "recovery");
  notices.runs("b", robin, 20);
  notices.see(viewOf("b", Fail, 20), "live");
  notices.see(viewOf("b", Finish, 30), "live");
  expect(told.slice(1)).toEqual(["b failed robin recovery", "b completed robin live"]);
  notices.runs("b", robin, 30);
  const partly = { ...viewOf("b", Fail, 40), fileCount: 48, completeFileCount: 46 };
  notices.see(partly, "live");
  expect(told.at(-1)).toBe("b partial_failed 46/48 robin live");
});

test("another account hears nothing, neither of the ends of others nor of what it runs for them", async () => {
  const { start, told, signIn } = telling();
  const notices = start();
  await notices.beginning(robin, async (named) => {
    named("a");
    named("b");
  });
  const mia = { ownerId: "mia", sessionEpoch: 2 };
  signIn(mia);
  notices.see(viewOf("a", Finish, 10), "live");
  notices.runs("b", mia, 0);
  notices.see(viewOf("b", Finish, 20), "live");
  signIn({ ...robin, sessionEpoch: 3 });
  for (const [id, at] of [
    ["a", 10],
    ["b", 20],
  ] as const)
    notices.see(viewOf(id, Finish, at), "recovery");
  expect([told, notices.isOwn("a"), notices.isOwn("b")]).toEqual([[], true, false]);
});
