import { request } from "../../account/index.ts";
import { fitting, MOST_ITEMS } from "../freshness/limits.ts";
import { readPagination } from "../records.ts";
import {
  type ConnectorPublication,
  type CustomConnection,
  type CustomKind,
  readConnectionsPage,
  readPublications,
  withListedTools,
} from "./records.ts";

export const CONNECTORS = "/agent/v1/api/connectors";
export const CUSTOM = `${CONNECTORS}/custom-connections`;
const PAGE = 24;
const LARGE_PAGE = 100;
const MOST_PAGES = 20;

export type CustomConnectionsPage = {
  connections: CustomConnection[];
  pagination: { has_more: boolean; next_cursor?: string; total?: number };
};
type PageOptions = { pageSize?: number; cursor?: string; query?: string; signal?: AbortSignal };

/** As the cloud has them. Whether an MCP server works, only the device knows. */
export async function customConnectionsPage(
  kind: CustomKind | undefined,
  { pageSize = PAGE, cursor, query = "", signal }: PageOptions = {},
): Promise<CustomConnectionsPage> {
  const asked = new URLSearchParams({
    page_size: String(pageSize),
    ...(kind && { kind }),
    ...(cursor && { cursor }),
    ...(query.trim() && { q: query.trim() }),
  });
  const { data, meta } = await request(`${CUSTOM}?${asked}`, { signal });
  const read = readConnectionsPage(data);
  if (!read) throw new Error("custom_connections_invalid");
  const pagination = readPagination((meta as { pagination?: unknown } | undefined)?.pagination);
  return { ...read, pagination: pagination ?? { has_more: false } };
}

export async function allCustomConnections(signal?: AbortSignal): Promise<CustomConnection[]> {
  const found = new Map<string, CustomConnection>();
  const seen = new Set<string>();
  let cursor: string | undefined;
  for (let page = 0; page < MOST_PAGES; page++) {
    const { connections, pagination } = await customConnectionsPage(undefined, {
      pageSize: LARGE_PAGE,
      ...(signal && { signal }),
      ...(cursor && { cursor }),
    });
    for (const one of connections) found.set(one.id, one);
    cursor = pagination.next_cursor;
    if (!pagination.has_more || !cursor || seen.has(cursor)) break;
    seen.add(cursor);
  }
  return [...found.values()];
}

/** Every connection stays in the list, however many tools it has: where room is short, each names fewer of them. */
export function listedTogether(connections: readonly CustomConnection[]): readonly CustomConnection[] {
  let listed: readonly CustomConnection[] = [];
  for (const bytes of [10_000, 2000, 400, 0]) {
    listed = fitting(
      connections.map((one) => withListedTools(one, bytes)),
      MOST_ITEMS,
    );
    if (listed.length >= Math.min(connections.length, MOST_ITEMS)) break;
  }
  return listed;
}

/** What the user has offered to others. */
export async function listConnectorPublications(): Promise<ConnectorPublication[]> {
  const read = readPublications((await request(`${CONNECTORS}/publications`)).data);
  if (!read) throw new Error("connector_publications_invalid");
  return read.publications;
}
