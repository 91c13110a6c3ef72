import { createLocalServerCore } from "./core.ts";
import { createAgentImportDomain } from "./domains/agent-import.ts";
import { createAgentsDomain } from "./domains/agents.ts";
import { createBrowserDomain } from "./domains/browser.ts";
import { createChannelsDomain } from "./domains/channels.ts";
import { createChatConnectorsDomain } from "./domains/chat-connectors.ts";
import { createChatDomain } from "./domains/chat.ts";
import { createContextImportDomain } from "./domains/context-import.ts";
import { createCustomConnectorsDomain } from "./domains/custom-connectors.ts";
import { createDelegationsDomain } from "./domains/delegations.ts";
import { createDeviceDomain } from "./domains/device.ts";
import { createFileIndexDomain } from "./domains/file-index.ts";
import { createFileTagsDomain } from "./domains/file-tags.ts";
import { createFilesDomain } from "./domains/files.ts";
import { createModelsDomain } from "./domains/models.ts";
import { createOnboardingDomain } from "./domains/onboarding.ts";
import { getParsedDocumentChunk, type ParsedDocumentRequest } from "./domains/parsed-documents.ts";
import { createPipelineDomain } from "./domains/pipeline.ts";
import { createRecycleDomain } from "./domains/recycle.ts";
import { createSkillsDomain } from "./domains/skills.ts";
import { createTasksDomain } from "./domains/tasks.ts";

/** The one object through which features reach a device. It is cheap to make, and making it sends nothing. */
export function createLocalServerClient(ipOrBaseUrl: string, deviceSn: string, port?: number, managed = false) {
  const core = createLocalServerCore(ipOrBaseUrl, deviceSn, port, managed);
  return {
    ...core,
    ...createDeviceDomain(core),
    ...createAgentsDomain(core),
    ...createAgentImportDomain(core),
    ...createModelsDomain(core),
    ...createSkillsDomain(core),
    ...createChannelsDomain(core),
    ...createChatDomain(core),
    ...createChatConnectorsDomain(core),
    ...createDelegationsDomain(core),
    ...createCustomConnectorsDomain(core),
    ...createFilesDomain(core),
    ...createFileIndexDomain(core),
    ...createFileTagsDomain(core),
    getParsedDocumentChunk: (path: string, options?: ParsedDocumentRequest) =>
      getParsedDocumentChunk(core, path, options),
    ...createPipelineDomain(core),
    ...createTasksDomain(core),
    ...createRecycleDomain(core),
    ...createContextImportDomain(core),
    ...createOnboardingDomain(core),
    ...createBrowserDomain(core),
  };
}
export type LocalServerClient = ReturnType<typeof createLocalServerClient>;
