import { appRoute, appsRoute } from "./apps.tsx";
import { agentOfficeRoute } from "./agent-office.tsx";
import { allFilesRoute, contextRoute } from "./all-files.tsx";
import { agentChatRoute, chatRoute, newChatRoute } from "./chat.tsx";
import { specimenRoutes } from "./specimens.tsx";
import { entryRoute } from "./entry.tsx";
import { filesRoute } from "./files.tsx";
import { meetingsRoute } from "./meetings.tsx";
import { dailyTraceRoute, guideRoute, prepareRoute, setupRoute, welcomeRoute } from "./onboarding.tsx";
import { photosRoute } from "./photos.tsx";
import { rootRoute } from "./root.tsx";
import {
  forgotPasswordRoute,
  homeAssistantCallbackRoute,
  signInCnRoute,
  signInRoute,
  wechatCallbackRoute,
  wechatPhoneRoute,
} from "./sign-in.tsx";
import { schedulesRoute } from "./schedules.tsx";
import { storeRoute } from "./store.tsx";
import { workspaceRoute, workspaceStartRoute } from "./workspace.tsx";

/** Every route, registered once. A new page is a file beside this one and a line here. */
export const routeTree = rootRoute.addChildren([
  entryRoute,
  welcomeRoute,
  setupRoute,
  prepareRoute,
  guideRoute,
  dailyTraceRoute,
  signInRoute,
  signInCnRoute,
  forgotPasswordRoute,
  wechatPhoneRoute,
  wechatCallbackRoute,
  homeAssistantCallbackRoute,
  workspaceRoute.addChildren([
    workspaceStartRoute,
    chatRoute.addChildren([newChatRoute, agentChatRoute]),
    agentOfficeRoute,
    appsRoute,
    appRoute,
    allFilesRoute,
    contextRoute,
    filesRoute,
    meetingsRoute,
    photosRoute,
    schedulesRoute,
    storeRoute,
  ]),
  ...specimenRoutes,
]);
