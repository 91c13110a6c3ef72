import { cleanup, render, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import type { UploadRequest } from "#shared/bridge/task-calls.ts";
import type { ExplorerPayload, UploadContext } from "#shared/explorer-upload.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { ExplorerUploads } from "./explorer-uploads.ts";

test("what comes from Explorer's menu goes into the user's own files, and nothing for another device", async () => {
  const { device } = await connectedPage();
  onTestFinished(cleanup);
  const requests: UploadRequest[] = [];
  const told: (UploadContext | boolean | null)[] = [];
  let send: (payload: ExplorerPayload) => void = () => {};
  const { desktop } = globalThis;
  globalThis.desktop = {
    ...desktop!,
    tasks: {
      ...desktop!.tasks!,
      enqueueUpload: async (request) => {
        requests.push(request);
        return undefined as never;
      },
    },
    explorerUploads: {
      configure: async (context) => {
        told.push(context);
        return { configured: true };
      },
      setReady: (isReady) => void told.push(isReady),
      onPayload: (listener) => {
        send = listener;
        return () => {};
      },
    },
  };
  const { unmount } = render(<ExplorerUploads />);
  await waitFor(() => expect(told).toEqual([{ deviceSn: device.sn, locale: "en" }, true]));
  const sources = [{ path: "C:\\Photos\\Trip", isDirectory: true }];
  send({ deviceSn: "MVT0000009999", sources });
  send({ deviceSn: device.sn, sources });
  await waitFor(() => expect(requests).toHaveLength(1));
  expect(requests[0]).toMatchObject({
    deviceSn: device.sn,
    targetDir: "/",
    files: [{ path: "C:\\Photos\\Trip", name: "Trip", isDirectory: true }],
  });
  unmount();
  expect(told.at(-1)).toBe(false);
});
