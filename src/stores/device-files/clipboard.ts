import { create } from "zustand";
import type { NasFileItem } from "#shared/device-files.ts";
import { isWithin } from "#src/utils/device-files/paths.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { onOtherDevice } from "../connection/index.ts";

export type FileClipboard = { mode: "copy" | "move"; items: readonly NasFileItem[] };

type FileClipboardState = {
  clipboard: FileClipboard | null;
  setClipboard: (clipboard: FileClipboard | null) => void;
  dropItems: (isDropped: (item: NasFileItem) => boolean) => void;
  dropItemsUnder: (path: string) => void;
};

/** Files of the device that were copied or cut, to be pasted elsewhere on the same device. */
export const useFileClipboardStore = create<FileClipboardState>((set, get) => ({
  clipboard: null,
  setClipboard: (clipboard) => set({ clipboard: clipboard?.items.length ? clipboard : null }),
  dropItems: (isDropped) => {
    const { clipboard } = get();
    const items = clipboard?.items.filter((item) => !isDropped(item)) ?? [];
    if (clipboard && items.length < clipboard.items.length)
      set({ clipboard: items.length > 0 ? { ...clipboard, items } : null });
  },
  dropItemsUnder: (path) => get().dropItems((item) => isWithin(item.path, path)),
}));
subscribeSessionEpochBoundary(() => useFileClipboardStore.setState({ clipboard: null }));

// Paths of one device mean others on the next, whatever page they were copied on.
onOtherDevice(() => useFileClipboardStore.setState({ clipboard: null }));
