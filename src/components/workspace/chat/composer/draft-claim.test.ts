import { expect, onTestFinished, test } from "vitest";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { claimDraft } from "./draft-claim.ts";

test("of two windows that send the same draft one does, and the other one if that fails", async () => {
  onTestFinished(() => useDraftStore.setState(useDraftStore.getInitialState(), true));
  // @ts-expect-error -- another window has modules of its own
  const other = ((await import("./draft-claim.ts?other")) as { claimDraft: typeof claimDraft }).claimDraft;
  const sendTwice = async (isSent: boolean) => {
    useDraftStore.setState({ draftsByConv: { c: "one\ntwo" } });
    const sending = await claimDraft("c", "one");
    const order: string[] = [];
    const waiting = other("c", "one").then((claim) => [...order, claim !== undefined]);
    for (const isFree of [await other("c", "two"), await claimDraft("c", "one")]) isFree?.(false);
    order.push("after the first");
    if (isSent) useDraftStore.setState({ draftsByConv: { c: "two" } });
    sending?.(isSent);
    return waiting;
  };
  expect(await sendTwice(true)).toEqual(["after the first", false]);
  expect(await sendTwice(false)).toEqual(["after the first", true]);
});
