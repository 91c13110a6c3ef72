import type { NasFileItem } from "#shared/device-files.ts";
import { isAgentSession, SessionName } from "#src/components/preview/session-name.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileNameKeywordHighlight } from "./search/highlight.tsx";

type EntryNameProps = {
  item: Pick<NasFileItem, "path" | "filename">;
  client: LocalServerClient | null;
  /** What was looked for. */
  keyword?: string | undefined;
};

/** What an entry is called wherever it is listed. */
export const EntryName = ({ item: { path, filename }, client, keyword = "" }: EntryNameProps) =>
  isAgentSession(path) ? (
    <SessionName client={client} path={path} name={filename} />
  ) : (
    <FileNameKeywordHighlight text={filename} keyword={keyword} />
  );
