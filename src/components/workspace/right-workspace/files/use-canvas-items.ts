import { useEffect } from "react";
import { time } from "#shared/readers.ts";
import type { LocalServerClient, ProducedFileSection } from "#src/services/local-server/index.ts";
import { type ContentItem, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { madeAt } from "#src/utils/chat-text/produced-files-view.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { categoryOf } from "./filters.ts";

const LARGE = 1440;

/** Makes the files of the list the agent's artifacts. */
export function useCanvasItems(
  client: Pick<LocalServerClient, "getThumbnailUrl"> | undefined,
  agentId: string,
  sections: readonly ProducedFileSection[] | undefined,
): void {
  useEffect(() => {
    if (!client || !sections) return;
    // A file that two conversations have made is listed as it was made last.
    const byTime = sections.flatMap(({ files }) => files).toSorted((a, b) => madeAt(a.mtime) - madeAt(b.mtime));
    const files = new Map(byTime.map((file) => [file.path, file]));
    const items = [...files.values()].map(({ path, name, size, mtime }): ContentItem => {
      const type = categoryOf(name);
      return {
        id: path,
        agentId,
        source: "agent-output",
        title: name,
        type,
        ...(size > 0 && { size: formatBytes(size) }),
        createdAt: time(mtime) ? new Date(madeAt(mtime)).toISOString() : "",
        ...(type === "image" && { thumbnail: client.getThumbnailUrl(path, LARGE, mtime) }),
      };
    });
    useWorkspaceStore.getState().setAgentOutputs(agentId, items);
  }, [client, agentId, sections]);
}
