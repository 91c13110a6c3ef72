import { expect, test } from "vitest";
import { claimDraft } from "./draft-claim.ts";

test("of two windows that send the same draft one does, and the other one if that fails", async () => {
  // @ts-expect-error -- another window has modules of its own
  const other = ((await import("./draft-claim.ts?other")) as { claimDraft: typeof claimDraft }).claimDraft;
  // @ts-expect-error -- and so has a third one
  const third = ((await import("./draft-claim.ts?third")) as { claimDraft: typeof claimDraft }).claimDraft;
  const sendTwice = async (text: string, isSent: boolean) => {
    const sending = await claimDraft("c", text);
    const order: string[] = [];
    const waiting = other("c", text).then((claim) => [...order, claim !== undefined]);
    for (const isFree of [await other("c", "else"), await claimDraft("c", text)]) isFree?.(false);
    order.push("after the first");
    sending?.(isSent);
    return waiting;
  };
  expect(await sendTwice("one", false)).toEqual(["after the first", true]);
  expect(await sendTwice("two", true)).toEqual(["after the first", false]);
  // Its box may still show what has just left the first one.
  expect(await third("c", "two")).toBeUndefined();
});
