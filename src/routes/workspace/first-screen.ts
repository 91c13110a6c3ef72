/** What a new chat needs. Both come with one request. */
export { WorkspaceShell } from "#src/components/workspace/layout/workspace-shell.tsx";
export { ChatLayout } from "./chat/chat-layout.tsx";
