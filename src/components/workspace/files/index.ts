import { laterComponent } from "#src/hooks/later-module.ts";

/** What other rooms use of the files. What weighs much comes with its first use; pages are loaded by their routes. */
export { LibraryDrop } from "./chat/library-drop.tsx";
export { dragItemsToNasItems, writeContextTreeDrag } from "./operations/drag-data.ts";
export { ExplorerUploads } from "./explorer-uploads.ts";
export { AgentSessions } from "./import/agent-sessions.tsx";
export { ContextLibraryPrefetch } from "./prefetch.ts";
export { useShownPlace } from "./shown-place.ts";

export const ContextChat = laterComponent(async () => (await import("./chat/context-chat.tsx")).ContextChat);
export const FileDetailDrawer = laterComponent(
  async () => (await import("./details/file-detail-drawer.tsx")).FileDetailDrawer,
);
export const RecycleBinView = laterComponent(
  async () => (await import("./recycle/recycle-bin-view.tsx")).RecycleBinView,
);
export { takeOutDisk } from "./operations/take-out-disk.ts";
