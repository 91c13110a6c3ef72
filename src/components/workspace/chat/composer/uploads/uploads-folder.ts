import { NAS_AGENT_ROOT_BASE } from "#src/constants/nas-paths.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

const NAME = "uploads";

/** The agent's folder for files that come with messages, ready to take some. */
export async function ensureAgentUploadsDir(
  client: Pick<LocalServerClient, "getFileDetail" | "createFolder">,
  agentId: string,
): Promise<string> {
  const root = `${NAS_AGENT_ROOT_BASE}/${agentId}`;
  const folder = `${root}/${NAME}`;
  const isThere = () =>
    client.getFileDetail(folder).then(
      ({ is_dir }) => is_dir,
      () => false,
    );
  if (await isThere()) return folder;
  try {
    await client.createFolder(root, NAME);
  } catch (error) {
    // Someone else may have been faster.
    if (!(await isThere())) throw error;
  }
  return folder;
}
