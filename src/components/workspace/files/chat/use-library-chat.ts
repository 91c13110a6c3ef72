import { useLocation } from "@tanstack/react-router";
import { useMemo, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { canReadRoot, findRootForPath, isFixedPath, isRootPath } from "#src/services/device-files/roots.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { composerInSight } from "#src/stores/chat/view-state/in-sight.ts";
import {
  attachContextExcerpt,
  attachContextTargets,
  chatOfPage,
  composerOfContextChat,
  type ContextChatTarget,
  contextChatPointer,
  type PutIntoComposer,
} from "#src/stores/context-chat/index.ts";
import {
  readContextLibraryPreferences,
  writeContextLibraryPreferences,
} from "#src/stores/context-library/preferences.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import { CHAT_NAV, isAt } from "#src/components/workspace/layout/rail/nav-entries.ts";
import { thumbnailUrl } from "./thumbnail-url.ts";

const targetOf = ({ path, filename, is_dir: isDir, file_type: fileType }: NasFileItem): ContextChatTarget => ({
  path,
  name: filename,
  isDir,
  fileType,
});

/** What is chosen and may go along: no whole root, no home of an agent, and nothing of a disk that wasn't opened. */
function useChosenTarget(preview: NasFileItem | null) {
  const selected = useContextTreeStore((state) => (state.systemView ? null : state.selected));
  const roots = useContextTreeStore((state) => state.roots);
  const consented = useContextTreeStore((state) => state.consented);
  return useMemo(() => {
    if (!selected) return null;
    const { path, isDir, item } = selected;
    const root = findRootForPath(roots, path);
    if (!root || isRootPath(roots, path) || isFixedPath(roots, path) || !canReadRoot(root, consented)) return null;
    const known = preview?.path === path ? preview : item;
    const size = known?.size;
    return { path, name: known?.filename ?? pathName(path), isDir, fileType: known?.file_type, ...(size && { size }) };
  }, [selected, roots, consented, preview]);
}

const rememberedOpen = (deviceSn: string | null) =>
  deviceSn === null ? false : readContextLibraryPreferences(deviceSn).chatOpen;

/** The chat that goes with the library, and what the library gives it. */
export function useLibraryChat(deviceSn: string | null, railOnly: boolean, preview: NasFileItem | null) {
  const [isOpen, setOpen] = useState(() => !railOnly && rememberedOpen(deviceSn) === true);
  const isOnChat = useLocation({ select: ({ pathname }) => isAt(pathname, CHAT_NAV) });
  const target = useChosenTarget(preview);
  const show = (open: boolean) => {
    setOpen(open);
    if (deviceSn && !railOnly)
      writeContextLibraryPreferences(deviceSn, { ...readContextLibraryPreferences(deviceSn), chatOpen: open });
  };
  // The chat's own page has no room for a second one.
  const isShown = isOpen && !(railOnly && isOnChat);
  /** Names the composer at once: whatever the user does next, it gets there, and only there. */
  const give = (put: PutIntoComposer) => {
    if (!deviceSn) return;
    const pageChat = railOnly ? chatOfPage() : undefined;
    if (pageChat) {
      show(false);
      return pageChat(put);
    }
    // Whatever chat the page beside the rail shows gets it, and no second one comes over it.
    const ofPage = railOnly && !isShown ? composerInSight() : undefined;
    const composer = ofPage ?? composerOfContextChat(deviceSn, contextChatPointer(deviceSn));
    if (!composer) return;
    put(composer);
    if (!ofPage) show(true);
    useChatStore.getState().requestComposerFocus(composer);
  };
  return {
    isOpen: isShown,
    target,
    toggle: () => (isOpen ? show(false) : give(() => {})),
    close: () => show(false),
    /** Comes with the first thing that is chosen. Who has closed it opens it by hand. */
    offer: () => {
      if (!railOnly && !isOpen && rememberedOpen(deviceSn) === null) show(true);
    },
    add: (items: readonly NasFileItem[]) =>
      give((composer) => attachContextTargets(composer, items.map(targetOf), thumbnailUrl)),
    addPassage: (file: NasFileItem, text: string) =>
      give((composer) => attachContextExcerpt(composer, targetOf(file), text)),
  };
}
