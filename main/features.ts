// One line for each feature of the host. They start in the order of their names, so none may count on another's start.
export { application } from "./application/application.ts";
export { auth } from "./auth/auth.ts";
export { authorizationPages } from "./connectors/authorization-pages.ts";
export { connectors } from "./connectors/deep-link.ts";
export { credentials } from "./credentials/credentials.ts";
export { detachedChats } from "./detached-chat/detached-chats.ts";
export { deviceFiles } from "./device-download/feature.ts";
export { files } from "./files/files.ts";
export { previewWindows } from "./preview-windows/preview-windows.ts";
export { producedFiles } from "./produced-files/feature.ts";
export { integrationSettings } from "./application/integration-settings.ts";
export { socialAuth } from "./social-auth/feature.ts";
export { globalShortcut } from "./shortcuts/global-shortcut.ts";
export { tunnels } from "./tunnels/feature.ts";
export { updates } from "./updates/updates.ts";
export { network } from "./network/network.ts";
export { webService } from "./web-service/feature.ts";
