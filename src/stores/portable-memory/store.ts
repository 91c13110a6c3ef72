import { create } from "zustand";
import type { CaptureLine } from "#shared/memory/capture.ts";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { mergeSyncResult, type SyncInterval, type SyncResult } from "#shared/memory/sync.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

type MemoryState = {
  /** Only the application has a memory, not a plain browser. */
  available: boolean;
  snapshot: PortableMemorySnapshot | null;
  /** How the last copy to the device ended. */
  lastSyncResult: SyncResult | null;
  ensureInit: () => void;
  /** Each answers whether the host has done it. */
  setEnabled: (enabled: boolean, owner: string) => Promise<boolean>;
  setPrivacy: (enabled: boolean) => Promise<boolean>;
  setCapture: (line: CaptureLine, enabled: boolean) => Promise<boolean>;
  refreshPermissions: () => Promise<boolean>;
  setBackupTarget: (deviceSn: string, owner: string) => Promise<boolean>;
  setSyncInterval: (interval: SyncInterval) => Promise<boolean>;
  /** A copy has ended, or couldn't begin. */
  publish: (result: unknown) => void;
};

const memory = () => desktop()?.portableMemory;
const currentAccount = () => tokenStorage.getUserSub();

/** Rises with each state that was taken: an answer that is older than that says nothing new. */
let revision = 0;
let hasBegun = false;

export const usePortableMemoryStore = create<MemoryState>((set, get) => {
  /** What belongs to another account than the one in this window is never shown. */
  const accept = (snapshot: PortableMemorySnapshot, expected = currentAccount()): boolean => {
    if (currentAccount() !== expected) return false;
    if (snapshot.accountId !== undefined && snapshot.accountId !== expected) return false;
    revision++;
    const before = get();
    const isSameScope =
      before.snapshot?.accountId === snapshot.accountId && before.snapshot?.backupTargetSn === snapshot.backupTargetSn;
    const kept = isSameScope ? before.lastSyncResult : null;
    const { lastSyncResult } = snapshot;
    set({ snapshot, lastSyncResult: lastSyncResult ? mergeSyncResult(kept, lastSyncResult, Date.now()) : kept });
    return true;
  };
  const ask = async (answer: Promise<PortableMemorySnapshot | undefined> | undefined): Promise<boolean> => {
    const [account, before] = [currentAccount(), revision];
    try {
      const snapshot = await answer;
      if (snapshot && revision === before) accept(snapshot, account);
      return snapshot !== undefined;
    } catch {
      return false;
    }
  };
  return {
    available: memory()?.getSnapshot !== undefined,
    snapshot: null,
    lastSyncResult: null,
    ensureInit() {
      if (hasBegun || !get().available) return;
      hasBegun = true;
      memory()?.onSnapshot?.((snapshot) => accept(snapshot));
      void ask(memory()?.getSnapshot?.()).then((isThere) => isThere || set({ available: false }));
    },
    setEnabled: (enabled, owner) => ask(memory()?.setEnabled?.(enabled, owner)),
    setPrivacy: (enabled) => ask(memory()?.setPrivacy?.(enabled)),
    refreshPermissions: () => ask(memory()?.refreshPermissions?.()),
    setBackupTarget: (deviceSn, owner) => ask(memory()?.setBackupTarget?.(deviceSn, owner)),
    setSyncInterval: (interval) => ask(memory()?.setSyncInterval?.(interval, currentAccount() ?? "")),
    publish: (result) => set({ lastSyncResult: mergeSyncResult(get().lastSyncResult, result, Date.now()) }),
    setCapture: (line, enabled) => ask(memory()?.setCapture?.(line, enabled, currentAccount() ?? "")),
  };
});
