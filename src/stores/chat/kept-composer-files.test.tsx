import { afterEach, expect, test } from "vitest";
import { connectionTo } from "#test/support/connection-result.ts";
import { useAuthStore } from "../auth/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { keepComposerFiles } from "./kept-composer-files.ts";
import { useChatStore } from "./store.ts";

const stores = [useChatStore, useConnectionStore, useAuthStore];
const forgetPage = () => {
  for (const store of stores)
    (store.setState as (state: unknown, replace: true) => void)(store.getInitialState(), true);
};
afterEach(() => {
  forgetPage();
  sessionStorage.clear();
});

const client = { getViewUrl: (path: string) => `view:${path}`, getThumbnailUrl: (path: string) => `small:${path}` };

/** What a page of that account on that device has in its composers before `act`. */
function page(sub: string, deviceSn: string, act: () => void = () => {}) {
  const end = keepComposerFiles();
  useAuthStore.setState({ userInfo: { sub } as never });
  useConnectionStore.setState({ targetSn: deviceSn, result: connectionTo(deviceSn, client), phase: "connected" });
  useChatStore.getState().swapComposerAttachments("one");
  const { pendingAttachments, composerAttachmentsByKey } = useChatStore.getState();
  act();
  end();
  forgetPage();
  return [pendingAttachments, composerAttachmentsByKey["two"] ?? []].map((files) => files.map(({ url }) => url));
}

test("files that are on the device wait in their composers after the page was loaded anew", () => {
  const file = (name: string, more: object) => ({ type: "image", name, url: `secret:${name}`, ...more });
  page("me", "SN1", () => {
    const { addPendingAttachments, stageComposerAttachment } = useChatStore.getState();
    addPendingAttachments([
      file("a.png", { path: "/a.png", uploadStatus: "uploaded" }),
      file("b.png", { uploadStatus: "uploading" }),
    ]);
    stageComposerAttachment("two", file("c.svg", { path: "/c.svg" }));
  });
  expect(sessionStorage.getItem("morvane_composer_files")).not.toContain("secret");
  expect(page("me", "SN1")).toEqual([["small:/a.png"], ["view:/c.svg"]]);
  const takeAway = () => useChatStore.getState().removePendingAttachment(0);
  expect(page("me", "SN1", takeAway)).toEqual([["small:/a.png"], ["view:/c.svg"]]);
  expect(page("me", "SN1")).toEqual([[], ["view:/c.svg"]]);
  expect(page("somebody else", "SN1")).toEqual([[], []]);
});
