import { open } from "node:fs/promises";
import { join } from "node:path";
import { constant, count, readJson, record, optional, or, whole } from "#shared/readers.ts";
import { accountId } from "../journal/places.ts";

const LONGEST = 4096;
const grant = record({
  accountId,
  enabled: constant(true),
  sealed: constant(false),
  sessionPid: whole,
  revision: optional(or(count, 0)),
});

export type Session = { account: string; key: string };

/** Whose days may be read now. The application gives the right, and takes it back; it ends with its process, too. */
export async function activeSession(root: string): Promise<Session | undefined> {
  try {
    await using file = await open(join(root, "last-account.json"), "r");
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST + 1), 0, LONGEST + 1, 0);
    const given = bytesRead > LONGEST ? undefined : readJson(buffer.toString("utf8", 0, bytesRead), grant);
    if (!given) return undefined;
    process.kill(given.sessionPid, 0);
    return { account: given.accountId, key: [given.accountId, given.sessionPid, given.revision ?? 0].join(":") };
  } catch {
    return undefined;
  }
}
