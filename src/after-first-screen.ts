export { installChatUxSessionLifecycle } from "./components/workspace/chat/panel/lease.ts";
export { refuseStrayFiles } from "./services/page/stray-files.ts";
