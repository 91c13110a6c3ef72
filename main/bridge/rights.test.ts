import { expect, test } from "vitest";
import { channelOf, type Member, type WindowRole } from "#shared/bridge/kinds.ts";
import * as tables from "#shared/bridge/tables.ts";
import { hostForTest } from "#test/support/host.ts";

/**
 * Which windows may ask for what, and why. What stands nowhere here only the main window may ask for: it alone speaks for
 * the user, while the others show what agents, apps and files bring.
 */
const RIGHTS: { why: string; windows: WindowRole[]; calls: string }[] = [
  {
    why: "every page says how it fares, keeps its storage and opens links by the host's rules",
    windows: ["main", "detached-chat", "preview", "app", "photos", "recording-widget", "permission-guide"],
    calls:
      "getVersion getRendererInfo openExternal crashReports.consent crashReports.answer crashReports.report performanceMetrics.get performanceMetrics.record pageStorage.lost pageStorage.keep",
  },
  {
    why: "they show something of one device, and reach that one and the cloud; what renews tokens they don't get",
    windows: ["main", "detached-chat", "preview", "app", "photos"],
    calls:
      "deviceConnections.select deviceConnections.prepare deviceConnections.currentRoute deviceConnections.answeringRoute deviceConnections.request deviceConnections.cancelRequest peertun.localFetch netFetch abortNetFetch downloadFile authCredentials.get authCredentials.set authCredentials.delete",
  },
  {
    why: "a conversation works with its device, names no address of it, takes dictation, and has the account's settings",
    windows: ["main", "detached-chat"],
    calls:
      "deviceConnections.syncBindings deviceConnections.attend microphone.openSystemSettings peertun.getVersion peertun.getLoginStatus peertun.isStarted peertun.addTunnel peertun.removeTunnel peertun.getPeerInfo",
  },
  {
    why: "it closes and names itself, and saves one file for each folder that is chosen in it",
    windows: ["detached-chat"],
    calls:
      "window.closeCurrentDetachedChat window.setDetachedChatTitle window.openIntegrationSettings taskDownloads.selectDownloadDirectory taskDownloads.enqueueDownload",
  },
  {
    why: "files are saved from where they are shown",
    windows: ["main", "preview", "photos"],
    calls:
      "dialogs.selectDownloadDirectory files.showItemInFolder files.pathExists tasks.list tasks.enqueueDownload tasks.pause tasks.resume tasks.retry tasks.cancel tasks.files tasks.clear tasks.remove",
  },
  {
    why: "pictures that the user chooses go into albums",
    windows: ["main", "photos"],
    calls:
      "dialogs.selectUploadFiles dialogs.selectUploadItems dialogs.selectUploadFolder tasks.enqueueUpload previewWindow.open",
  },
  {
    why: "frames of apps",
    windows: ["main", "app"],
    calls:
      "appClientAccess.open appClientAccess.release generatedApps.answerQuestion generatedApps.capturePreview generatedApps.setMediaSuspended generatedApps.setPicking",
  },
  {
    why: "an update waits for what they do",
    windows: ["main", "preview", "app", "photos"],
    calls: "getDesktopUpdateSnapshot getPendingRendererUpdate",
  },
  {
    why: "the main window renews tokens for them, as they show what comes from elsewhere",
    windows: ["detached-chat", "preview", "app", "photos"],
    calls: "auth.renewToken",
  },
  {
    why: "they have their own buttons",
    windows: ["preview", "app", "photos"],
    calls:
      "previewWindow.takePayload previewWindow.reportDrawn previewWindow.closeSelf previewWindow.minimizeSelf previewWindow.toggleMaximizeSelf previewWindow.isSelfMaximized",
  },
  {
    why: "the small window of a recording",
    windows: ["recording-widget"],
    calls: "meetingRecordingWidget.ready meetingRecordingWidget.command meetingRecordingWidget.moved",
  },
  {
    why: "the note beside the system's settings",
    windows: ["permission-guide"],
    calls: "permissionGuide.right permissionGuide.program",
  },
];
const ROLES: WindowRole[] = [
  "main",
  "detached-chat",
  "preview",
  "app",
  "photos",
  "recording-widget",
  "permission-guide",
];

test("each window is answered only what it is for", async () => {
  const { open, logged, ...recorded } = hostForTest();
  const calls = Object.values(tables).flatMap(({ name, members }) =>
    Object.entries(members as Record<string, Member>).flatMap(([key, member]) =>
      "accepts" in member ? channelOf(name, key) : [],
    ),
  );
  const named = new Map(RIGHTS.flatMap(({ windows, calls }) => calls.split(" ").map((call) => [call, windows])));
  expect([...named.keys()].filter((call) => !calls.includes(call))).toEqual([]);
  for (const role of ROLES) {
    await open(role);
    const { port } = recorded.pageOf(recorded.shell.windows.at(-1)!);
    const answered: string[] = [];
    for (const call of calls) {
      // Nobody takes this, so nothing runs; and the log says whether the window or its words were refused.
      await port.request(call, "nonsense").catch(() => {});
      if (!logged.at(-1)?.includes(`${call} refused a window`)) answered.push(call);
    }
    const may = calls.filter((call) => (named.get(call) ?? ["main"]).includes(role));
    expect(answered, role).toEqual(may);
  }
});
