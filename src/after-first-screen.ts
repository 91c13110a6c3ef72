/** What every page has running, and its first screen does without. */
export { keepDoubleClick } from "./components/ui/overlay/keep-double-click.ts";
export { installChatUxSessionLifecycle } from "./components/workspace/chat/panel/lease.ts";
export { refuseStrayFiles } from "./services/page/stray-files.ts";
export { startFollowing } from "./stores/chat/following.ts";
