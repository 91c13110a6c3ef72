import {
  count,
  filledText,
  isRecord,
  list,
  optional,
  or,
  record,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { pause } from "#src/utils/pause.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import { isApiError, request } from "../account/index.ts";

const PATH = "/agent/v1/api/orvell/shares";
const CATALOG_REQUEST_TIMEOUT_MS = 10_000;
const CATALOG_RETRY_ATTEMPTS = 2;
const CATALOG_RETRY_DELAY_MS = 800;

const words = or(text(), "");
/** Only pictures from the network. */
const picture: Reader<string> = (value) => (typeof value === "string" && /^https?:\/\//i.test(value) ? value : "");

const template = record({
  package_id: filledText(128),
  display_name: words,
  tagline: words,
  description: words,
  /** "site", or anything else for an agent. */
  agent_form: words,
  source_type: words,
  version: words,
  cover_url: picture,
  install_count: or(count, 0),
  published_at: words,
});
/** Something that others share, to begin with a copy of it. */
export type ShareTemplate = ReadBy<typeof template>;

const detail = record({
  author_display_name: words,
  current_release: optional(record({ version: words })),
});
export type ShareDetail = ShareTemplate & { author: string };

export type ShareQuery = {
  q?: string;
  source_type?: string;
  agent_form?: string;
  category?: string;
  sort?: string;
  page?: number;
  page_size?: number;
};

export function buildQuery(query: ShareQuery): string {
  const { q, source_type, agent_form, category, sort, page, page_size } = query;
  const filters = { q, source_type: source_type === "all" ? "" : source_type, agent_form, category, sort };
  const given = Object.entries(filters).flatMap(([name, value]) => (value ? [[name, value]] : []));
  for (const [name, value] of Object.entries({ page, page_size }))
    if (value !== undefined) given.push([name, `${value}`]);
  const parameters = new URLSearchParams(given).toString();
  return parameters && `?${parameters}`;
}

/** What may be right a moment later: no answer at all, or a service that is starting. */
const isTransientCatalogError = (error: unknown): boolean =>
  isApiError(error) ? error.status >= 500 || error.status === 429 : !(error instanceof SessionBoundaryError);

/** The store is an extra: it signs nobody out. */
const ask = async (path: string): Promise<unknown> =>
  (await request(path, { timeoutMs: CATALOG_REQUEST_TIMEOUT_MS, markSessionExpiredOn401: false })).data;

/** One page of what is shared. A try that is repeated never runs for another account. */
export async function listOrvellShares(query: ShareQuery): Promise<ShareTemplate[]> {
  const { check } = standingNow();
  for (let attempt = 0; ; attempt++) {
    try {
      const data = await ask(PATH + buildQuery(query));
      return list(template)(isRecord(data) ? (data["items"] ?? []) : []) ?? [];
    } catch (error) {
      if (attempt === CATALOG_RETRY_ATTEMPTS || !isTransientCatalogError(error)) throw error;
      check();
      await pause(CATALOG_RETRY_DELAY_MS);
      check();
    }
  }
}

export async function getOrvellShare(packageId: string): Promise<ShareDetail> {
  const data = await ask(`${PATH}/${encodeURIComponent(packageId)}`);
  const shown = template(data);
  const more = detail(data);
  if (!shown || !more) throw new Error("unexpected answer about a template");
  return { ...shown, version: more.current_release?.version || shown.version, author: more.author_display_name.trim() };
}
