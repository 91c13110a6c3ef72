import type { LocalServerCore } from "../core.ts";
import { createAgentChangesDomain } from "./agent-changes.ts";
import { createAgentImportDomain } from "./agent-import.ts";
import { createAmbientLightDomain } from "./ambient-light.ts";
import { createAppsDomain } from "./apps.ts";
import { createBrowserDomain } from "./browser.ts";
import { createChannelsDomain } from "./channels.ts";
import { createChatConnectorsDomain } from "./chat-connectors.ts";
import { createContextImportDomain } from "./context-import.ts";
import { createCustomConnectorsDomain } from "./custom-connectors.ts";
import { createDelegationsDomain } from "./delegations.ts";
import { createFileIndexDomain } from "./file-index.ts";
import { createFileTagsDomain } from "./file-tags.ts";
import { createFilesDomain } from "./files.ts";
import { createOnboardingDomain } from "./onboarding.ts";
import { createParsedDocumentsDomain } from "./parsed-documents.ts";
import { createPipelineDomain } from "./pipeline.ts";
import { createRecycleDomain } from "./recycle.ts";
import { createSkillsDomain } from "./skills.ts";
import { createTasksDomain } from "./tasks.ts";
import { createCameraPoliciesDomain } from "./camera-policies.ts";
import { createCamerasDomain } from "./cameras.ts";
import { createDavDomain } from "./dav.ts";
import { createHardwareDomain } from "./hardware.ts";
import { createHomeThingsDomain } from "./home-things.ts";
import { createDataAccessDomain } from "./data-access.ts";
import { createHostedChannelsDomain } from "./hosted-channels.ts";
import { createInstalledAppsDomain } from "./installed-apps.ts";
import { createMeetingsDomain } from "./meetings.ts";
import { createPhotosDomain } from "./photos.ts";
import { createStoreSubmissionsDomain } from "./store-submissions.ts";
import { createSmartHomeDomain } from "./smart-home.ts";
import { createTVDisplayDomain } from "./tv-display.ts";
import { createVoicesDomain } from "./voices.ts";

/** What the first screen does without. It is loaded as a whole with the first call of any of it. */
export const createFurtherDomains = (core: LocalServerCore) => ({
  ...createAgentChangesDomain(core),
  ...createAgentImportDomain(core),
  ...createAmbientLightDomain(core),
  ...createAppsDomain(core),
  ...createSkillsDomain(core),
  ...createChannelsDomain(core),
  ...createHostedChannelsDomain(core),
  ...createDataAccessDomain(core),
  ...createChatConnectorsDomain(core),
  ...createDelegationsDomain(core),
  ...createCustomConnectorsDomain(core),
  ...createFilesDomain(core),
  ...createFileIndexDomain(core),
  ...createFileTagsDomain(core),
  ...createParsedDocumentsDomain(core),
  ...createPipelineDomain(core),
  ...createTasksDomain(core),
  ...createRecycleDomain(core),
  ...createContextImportDomain(core),
  ...createOnboardingDomain(core),
  ...createBrowserDomain(core),
  ...createCamerasDomain(core),
  ...createCameraPoliciesDomain(core),
  ...createDavDomain(core),
  ...createHardwareDomain(core),
  ...createHomeThingsDomain(core),
  ...createSmartHomeDomain(core),
  ...createInstalledAppsDomain(core),
  ...createMeetingsDomain(core),
  ...createPhotosDomain(core),
  ...createStoreSubmissionsDomain(core),
  ...createTVDisplayDomain(core),
  ...createVoicesDomain(core),
});
export type FurtherMethods = ReturnType<typeof createFurtherDomains>;
