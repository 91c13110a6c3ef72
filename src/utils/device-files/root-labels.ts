import { t } from "#src/i18n/content.ts";

/** What a path of the device begins with in the user's words. */
export const rootLabels = () => ({
  myFilesLabel: t("content:files.userFiles"),
  agentsLabel: t("content:files.agentSpace"),
});
