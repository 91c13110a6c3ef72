import "./all-flows.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { startEventsConnection } from "./account-events/index.ts";
import { startChatDraftScopeLifecycle } from "./drafts/index.ts";
import { dropDrafts } from "./drafts/leaving.ts";
import { followRetractedTurns } from "./endings/retracted-elsewhere.ts";
import { chatFlows } from "./flows.ts";
import { followDevice } from "./follow-device.ts";
import { keepComposers } from "./kept/composers.ts";
import { keepTexts } from "./kept/texts.ts";
import { followAgents } from "./sessions/missed-deletions.ts";
import { prepareNextChats } from "./sessions/next-chat.ts";
import { followOtherWindows } from "./sessions/other-windows.ts";
import { startStreamLivenessSupervisor } from "./sockets/liveness.ts";

/** What keeps the chats right for as long as the page lives. */
export function startFollowing(): void {
  startChatDraftScopeLifecycle();
  signOutSteps.fill("dropDrafts", dropDrafts);
  followDevice();
  followOtherWindows();
  followAgents();
  chatFlows.startChatConnection();
  chatFlows.startKeepingUnsent();
  followRetractedTurns();
  keepComposers();
  keepTexts();
  chatFlows.startBackgroundLines();
  chatFlows.sendQueuesOnConnection();
  prepareNextChats();
  startEventsConnection();
  startStreamLivenessSupervisor();
}
