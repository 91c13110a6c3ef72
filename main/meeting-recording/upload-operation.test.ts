import { writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import { RecordingSessions } from "./sessions/sessions.ts";
import { uploadOperation } from "./upload-operation.ts";

test("whoever signs out while a recording leaves ends that", async () => {
  const sessions = new RecordingSessions(temporaryFolder(), () => {}, { owe: () => {} });
  const owner = { accountId: "robin", deviceSn: "SN1" };
  const fill = async (audio: string) => (writeFileSync(audio, "sound"), { bytes: 5 });
  const made = { mimeType: "audio/wav", title: "Roof", ending: ".wav", fill } as const;
  const { manifest } = await sessions.create(owner, made, () => true);
  manifest.meetingId = "m1";

  const signOut = new EventTarget();
  const subscribe = (ends: () => void) => {
    signOut.addEventListener("now", ends);
    return () => signOut.removeEventListener("now", ends);
  };
  let leaving: AbortSignal | undefined;
  const finish = (_: unknown, { signal }: { signal: AbortSignal }) =>
    new Promise((_done, fail) => {
      leaving = signal;
      signal.addEventListener("abort", () => fail(signal.reason as Error));
    });
  const around = {
    sessions,
    growing: { finish },
    contexts: { covers: () => true },
    devices: { get: () => undefined },
    account: { captureDesktopAccountScope: () => ({ ownerId: "robin", subscribe }) },
    log: () => {},
  };
  const upload = uploadOperation(around as never, () => () => {});
  const request = { sessionId: manifest.sessionId, meetingId: "m1", token: "t", isResumable: true };
  const sent = upload(request, { window: {} } as never);
  await until(() => leaving);
  signOut.dispatchEvent(new Event("now"));
  expect(leaving?.aborted).toBe(true);
  expect(await sent).toMatchObject({ ok: false, code: "auth" });
});
