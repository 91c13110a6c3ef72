import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { memoryCalls } from "#shared/bridge/memory-calls.ts";
import type { Feature } from "../host.ts";
import { accountDir, memoryRoot } from "./journal/places.ts";
import { readDayTail } from "./journal/read-journal.ts";
import { startCollector } from "./service/collector-process.ts";
import { memoryLog } from "./service/memory-log.ts";
import { MemoryDays } from "./service/memory-days.ts";
import { MemoryService } from "./service/memory-service.ts";

const IDLE_AFTER_S = 60;

export const portableMemory: Feature = ({ serve, shell, log, folder, account, quit, relaunch }) => {
  const root = memoryRoot(folder);
  const pmLog = memoryLog(join(root, "memory.log"), log);
  const service = new MemoryService({
    root,
    log,
    pmLog: (line) => void pmLog(line),
    fork: () => startCollector((line) => void pmLog(line)),
    emit: (snapshot) => events.onSnapshot(snapshot),
  });
  const days = new MemoryDays({
    service,
    root,
    pmLog: (line) => void pmLog(line),
    openFolder: (path) => shell.native.openOutside(pathToFileURL(path).href),
  });
  const events = serve(memoryCalls, {
    getSnapshot: () => service.snapshot(),
    setEnabled: (enabled, owner) => service.setEnabled(enabled, owner),
    setPrivacy: (enabled) => service.requestPrivacy(enabled),
    setCapture: (line, enabled, owner) => service.setCapture(line, enabled, owner),
    resumeForAccount: async (wanted) => {
      const signedIn = account.currentDesktopNotificationSession()?.ownerId;
      // The word of a page that is slower than a sign-out.
      if (typeof wanted === "string" && wanted.trim() !== signedIn) throw new Error("account-changed");
      return service.resumeForAccount(wanted);
    },
    shutdownForLogout: () => service.shutdownForLogout(),
    getTodayTail: async (limit) => {
      const served = service.account;
      const tail = served === undefined ? [] : await readDayTail(accountDir(root, served), Number(limit));
      return service.account === served ? (tail as Record<string, unknown>[]) : [];
    },
    listRecordDays: () => days.listDays(),
    getHistoryPage: (query) => days.historyPage(query),
    getRecordPage: (query) => days.records(query, "records") as never,
    getActivityPage: (query) => days.records(query, "activity") as never,
    getRecordDetails: (query) => days.details(query),
    deleteRecordGroup: (owner, query, exclude) => days.deleteRecords(owner, query, exclude),
    exportForAi: () => days.exportForAi(),
    openExportDir: () => days.openExportDir(),
    getExclusions: (owner) => service.exclusionsOf(owner),
    changeExclusion: (type, action, value, owner) => service.changeExclusion(type, action, value, owner),
    setExclusionsEnabled: (enabled, owner) => service.setExclusionsEnabled(enabled, owner),
    setExclusionGroupEnabled: (type, enabled, owner) => service.setExclusionsEnabled(enabled, owner, type ?? null),
    getHotkeys: () => service.hotkeys,
    setHotkeyBinding: (intent, binding) => service.setHotkey(intent, binding),
  });
  // A page that is slow, or gone, must not keep the memory of somebody open who has signed out.
  account.onChanged(() => {
    if (service.account !== undefined && account.currentDesktopNotificationSession()?.ownerId !== service.account)
      void service
        .shutdownForLogout()
        .catch((error: unknown) => log("error", "[portable-memory] sealing failed", error));
  });
  const { idle } = shell.native;
  const lockedIs = (isLocked: boolean) => service.awayIs({ isLocked, isIdle: isLocked });
  idle?.onLocked(lockedIs);
  void idle?.state(IDLE_AFTER_S).then(
    (state) => state === "locked" && lockedIs(true),
    () => {},
  );
  relaunch.prepareWith({ prepare: () => service.prepareToQuit(), cancel: () => service.goOn() });
  quit.addStep("portable memory", async () => {
    await Promise.all([service.end(), days.end()]);
  });
};
