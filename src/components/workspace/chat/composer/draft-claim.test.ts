import { expect, test } from "vitest";
import { claimDraft } from "./draft-claim.ts";

test("of two windows that send the same draft one does; what didn't leave may leave from the other", async () => {
  // @ts-expect-error -- another window has modules of its own
  const other = ((await import("./draft-claim.ts?other")) as { claimDraft: typeof claimDraft }).claimDraft;
  const sending = await claimDraft("c", "one");
  const isFree = async (claim: typeof claimDraft, text: string) => (await claim("c", text)) !== undefined;
  expect([await isFree(other, "one"), await isFree(other, "two"), await isFree(claimDraft, "one")]).toEqual([
    false,
    true,
    true,
  ]);
  sending?.(false);
  await expect.poll(() => isFree(other, "one")).toBe(true);
});
