// One line for each table; every member of the page object `desktop` comes from here.
export { accountSessionCalls } from "./account-session-calls.ts";
export { applicationCalls } from "./application-calls.ts";
export { authCalls } from "./auth-calls.ts";
export { credentialCalls } from "./credential-calls.ts";
export { detachedChatCalls } from "./detached-chat-calls.ts";
export { deviceCalls, downloadCalls, lanDiscoveryCalls, localFetchCalls, tunnelLibraryCalls } from "./device-calls.ts";
export { filesCalls } from "./files-calls.ts";
export { integrationCalls } from "./integration-calls.ts";
export { agentNavigationCalls, applicationMenuCalls, trayCalls } from "./menu-calls.ts";
export { networkCalls } from "./network-calls.ts";
export { previewCalls } from "./preview-calls.ts";
export { producedFileCalls } from "./produced-file-calls.ts";
export { shortcutCalls } from "./shortcut-calls.ts";
export { socialCalls } from "./social-calls.ts";
export { updateCalls } from "./update-calls.ts";
export { onboardingCalls, windowCalls } from "./window-calls.ts";
export { webServiceCalls } from "./web-service-calls.ts";
export { agentWorkbenchCalls } from "./workbench-calls.ts";
