import type { Endpoint } from "../device.ts";
import { accountUsageEndpoints } from "./account-usage.ts";
import { agentTextEndpoints } from "./agent-texts.ts";
import { agentEndpoints } from "./agents.ts";
import { agentImportEndpoints } from "./agent-import.ts";
import { albumEndpoints } from "./albums.ts";
import { appEndpoints } from "./apps.ts";
import { besideAppEndpoints } from "./beside-apps.ts";
import { browserEndpoints } from "./browser.ts";
import { channelEndpoints } from "./channels.ts";
import { cameraWatchingEndpoints } from "./camera-watching.ts";
import { channelSetupEndpoints } from "./channel-setup.ts";
import { chatEndpoints } from "./chat.ts";
import { connectorEndpoints } from "./connectors.ts";
import { ownConnectionEndpoints } from "./own-connections.ts";
import { contextImportEndpoints } from "./context-import.ts";
import { delegationEndpoints } from "./delegations.ts";
import { diagnosticsEndpoints } from "./diagnostics.ts";
import { dataAccessEndpoints } from "./data-access.ts";
import { fileIndexEndpoints } from "./file-index.ts";
import { fileKnowledgeEndpoints } from "./file-knowledge.ts";
import { fileWorkEndpoints } from "./file-work.ts";
import { fileEndpoints } from "./files.ts";
import { gatewayEndpoints } from "./gateway.ts";
import { hardwareEndpoints } from "./hardware.ts";
import { homeThingEndpoints } from "./home-things.ts";
import { hostedChannelEndpoints } from "./hosted-channels.ts";
import { meetingEndpoints } from "./meetings.ts";
import { nativeAppEndpoints } from "./native-apps.ts";
import { platformActionEndpoints } from "./platform-actions.ts";
import { onboardingEndpoints } from "./onboarding.ts";
import { peopleEndpoints } from "./people.ts";
import { photoMapEndpoints } from "./photo-map.ts";
import { photoSceneEndpoints } from "./photo-scenes.ts";
import { photoEndpoints } from "./photos.ts";
import { producedFileEndpoints } from "./produced-files.ts";
import { recycleEndpoints } from "./recycle.ts";
import { scheduledTaskEndpoints } from "./scheduled-tasks.ts";
import { sharingEndpoints } from "./sharing.ts";
import { skillEndpoints } from "./skills.ts";
import { homeAssistantPage, smartHomeEndpoints } from "./smart-home.ts";
import { snapshotEndpoints } from "./snapshots.ts";
import { spaceEndpoints } from "./spaces.ts";
import { storeEndpoints } from "./store.ts";
import { systemEndpoints } from "./system.ts";
import { tunnelGrantEndpoints } from "./tunnel-grant.ts";

/** Answered to anybody. */
export const openEndpoints: readonly Endpoint[] = [...gatewayEndpoints, homeAssistantPage];

/** Answered to clients with a device token. A new family of endpoints joins here. */
export const tokenEndpoints: readonly Endpoint[] = [
  ...chatEndpoints,
  ...agentEndpoints,
  ...connectorEndpoints,
  ...ownConnectionEndpoints,
  ...accountUsageEndpoints,
  ...tunnelGrantEndpoints,
  ...hostedChannelEndpoints,
  ...dataAccessEndpoints,
  ...channelSetupEndpoints,
  ...channelEndpoints,
  ...albumEndpoints,
  ...platformActionEndpoints,
  ...nativeAppEndpoints,
  ...storeEndpoints,
  ...besideAppEndpoints,
  ...appEndpoints,
  ...systemEndpoints,
  ...diagnosticsEndpoints,
  ...fileEndpoints,
  ...fileWorkEndpoints,
  ...spaceEndpoints,
  ...producedFileEndpoints,
  ...fileIndexEndpoints,
  ...fileKnowledgeEndpoints,
  ...recycleEndpoints,
  ...snapshotEndpoints,
  ...agentTextEndpoints,
  ...skillEndpoints,
  ...agentImportEndpoints,
  ...contextImportEndpoints,
  ...delegationEndpoints,
  ...browserEndpoints,
  ...onboardingEndpoints,
  ...meetingEndpoints,
  ...cameraWatchingEndpoints,
  ...smartHomeEndpoints,
  ...hardwareEndpoints,
  ...homeThingEndpoints,
  ...sharingEndpoints,
  ...photoEndpoints,
  ...photoMapEndpoints,
  ...photoSceneEndpoints,
  ...peopleEndpoints,
  ...scheduledTaskEndpoints,
];
