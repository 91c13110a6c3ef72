import { create } from "zustand";
import type { NasFileItem } from "#shared/device-files.ts";
import { snMatches } from "#shared/device-serial.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { isWithin } from "#src/utils/device-files/paths.ts";

export type FileClipboard = { mode: "copy" | "move"; items: readonly NasFileItem[] };

type FileClipboardState = {
  clipboard: FileClipboard | null;
  deviceSn: string | null;
  setClipboard: (clipboard: FileClipboard | null) => void;
  dropItems: (isDropped: (item: NasFileItem) => boolean) => void;
  dropItemsUnder: (path: string) => void;
  /** Paths of one device mean nothing on another, so what was copied there is dropped. */
  bindDevice: (deviceSn: string | null) => void;
};

/** Files of the device that were copied or cut, to be pasted elsewhere on the same device. */
export const useFileClipboardStore = create<FileClipboardState>((set, get) => ({
  clipboard: null,
  deviceSn: null,
  setClipboard: (clipboard) => set({ clipboard: clipboard?.items.length ? clipboard : null }),
  dropItems: (isDropped) => {
    const { clipboard } = get();
    const items = clipboard?.items.filter((item) => !isDropped(item)) ?? [];
    if (clipboard && items.length < clipboard.items.length)
      set({ clipboard: items.length > 0 ? { ...clipboard, items } : null });
  },
  dropItemsUnder: (path) => get().dropItems((item) => isWithin(item.path, path)),
  bindDevice: (deviceSn) => {
    const before = get().deviceSn;
    if (deviceSn === null || deviceSn === before) return;
    set({ deviceSn, ...(!snMatches(deviceSn, before) && { clipboard: null }) });
  },
}));
subscribeSessionEpochBoundary(() => useFileClipboardStore.setState({ clipboard: null, deviceSn: null }));
