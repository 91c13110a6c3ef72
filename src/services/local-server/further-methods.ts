import type { LocalServerCore } from "./core.ts";
import type { FurtherMethods } from "./domains/further.ts";
import { requestScope } from "./request-scope.ts";

type Name = keyof FurtherMethods;

/** Takes every name once, or doesn't compile and says which one is missing. */
type Complete<Names extends readonly Name[]> = [Exclude<Name, Names[number]>] extends [never]
  ? unknown
  : { missing: Exclude<Name, Names[number]> };
const allOf = <const Names extends readonly Name[]>(names: Names & Complete<Names>): readonly Name[] => names;

const NAMES = allOf([
  "getAgentImportCapabilities",
  "getAgentImportRecipientKey",
  "getAgentImportJob",
  "beginAgentImportUpload",
  "completeAgentImportUpload",
  "discardAgentImportUpload",
  "decideAgentImport",
  "cancelAgentImportJob",
  "getAgentImportTransferFlow",
  "getLocalSkillsInventory",
  "getLocalSkill",
  "getLocalSkillFiles",
  "getLocalSkillFileContent",
  "enableLocalSkill",
  "disableLocalSkill",
  "getStoreRuntimeCapabilities",
  "runStoreDispatch",
  "listChannels",
  "getChannelSummary",
  "getConversationSettings",
  "checkChatConnectorReadiness",
  "getChatConnectorCapabilitySnapshot",
  "getChatConnectorCapabilities",
  "replaceConversationConnectorPreferences",
  "getChatSessionConnectorOverrides",
  "patchChatSessionConnectorOverrides",
  "listAgentDelegations",
  "getDelegationTaskLog",
  "cancelDelegation",
  "interruptSubagent",
  "getCustomConnectorRuntimeCapabilities",
  "getCustomMCPCatalog",
  "saveCustomMCPConfiguration",
  "preflightCustomConnector",
  "diagnoseCustomConnectorURL",
  "getFileList",
  "getFileDetail",
  "renameFile",
  "deleteFile",
  "streamFolderStat",
  "uploadFile",
  "retryDocument",
  "getNasSpaces",
  "ejectExternalSpace",
  "listProducedFiles",
  "getFileContent",
  "streamSearchFiles",
  "searchFiles",
  "semanticSearch",
  "getRecentFiles",
  "setFileBookmark",
  "grantPermission",
  "denyPermission",
  "probeVisualToolsSupport",
  "nasFileIndexDBList",
  "nasFileIndexTimeBuckets",
  "aiSearchByIndex",
  "searchSimilarImages",
  "getImageOcr",
  "getMediaTimeline",
  "getMediaTimelineBuckets",
  "listFileTags",
  "createFileTag",
  "updateFileTag",
  "deleteFileTag",
  "addFileTag",
  "removeFileTag",
  "listFilesByTag",
  "getParsedDocumentChunk",
  "listPipelineFiles",
  "retryPipeline",
  "listTasks",
  "startTask",
  "pauseTask",
  "resumeTask",
  "retryTask",
  "cancelTask",
  "removeTask",
  "listRecycle",
  "listRecycleMedia",
  "restoreRecycle",
  "purgeRecycle",
  "emptyRecycle",
  "probeRecycleSupport",
  "listContextImportSources",
  "startOnboardingSession",
  "getOnboardingSession",
  "updateOnboardingSessionState",
  "submitOnboardingTurn",
  "submitOnboardingRealtimeUpdate",
  "completeOnboardingSession",
  "deleteOnboardingSession",
  "getOnboardingDailyTrace",
  "putOnboardingDailyTrace",
  "getBrowserStatus",
  "stopBrowserSession",
  "createBrowserSession",
  "getBrowserSession",
]);

/** The methods stand there at once; their code comes with the first call. */
export function createFurtherMethods(core: LocalServerCore): FurtherMethods {
  let loading: Promise<FurtherMethods> | undefined;
  const load = () => {
    loading ??= import("./domains/further.ts").then(
      ({ createFurtherDomains }) => createFurtherDomains(core),
      (error: unknown) => {
        loading = undefined;
        throw error;
      },
    );
    return loading;
  };
  const methods = NAMES.map((name) => [
    name,
    async (...args: never[]) => {
      const { requireCurrent } = requestScope(core);
      const { [name]: method } = await load();
      requireCurrent();
      return (method as (...args: never[]) => unknown)(...args);
    },
  ]);
  return Object.fromEntries(methods) as FurtherMethods;
}
