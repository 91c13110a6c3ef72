/** A session that the device's search found. */
export type SessionHit = {
  session_id: string;
  agent_id?: string | undefined;
  title?: string | undefined;
  /** Around the match; hits stand between "<mark>" and "</mark>". */
  snippet?: string | undefined;
  updated_at?: number | undefined;
  /** History id of the message that matched. */
  message_id?: number | undefined;
};

export type SessionSearch = { query: string; scope: "current" | "all"; agentId?: string; limitPerAgent: number };

export type HistoryPage = {
  messages: readonly { id?: number | undefined; turn_id?: string | undefined; role?: string | undefined }[];
  has_more: boolean;
  oldest_id?: number | undefined;
};

/** The methods of one device's API that the workspace's frame calls. */
export type LocalServerClient = {
  searchSessions: (search: SessionSearch) => Promise<{ agents?: unknown; sessions?: unknown; skipped?: unknown }>;
  getChatSessionHistory: (
    agentId: string,
    sessionId: string,
    options: { limit: number; before?: number },
  ) => Promise<HistoryPage>;
  getThumbnailUrl: (path: string, size: number) => string;
};
