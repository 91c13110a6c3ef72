import { isRecord, text } from "#shared/readers.ts";
import { ensureAiCloudSession, request } from "../account/index.ts";

const MOST = 50;

/** A document that the cloud has in force now, and where it can be read. */
export type ProtocolReference = { type: string; title: string; version: string; address: string };

function readReference(value: unknown): ProtocolReference | undefined {
  const fields = isRecord(value) ? value : {};
  // Nobody has settled what the cloud calls them.
  const said = (...names: string[]) => names.map((name) => text(2048)(fields[name])).find(Boolean) ?? "";
  const reference = {
    type: said("type", "agreement_type"),
    title: said("title", "name"),
    version: said("version"),
    address: said("url", "link", "content_url"),
  };
  return reference.title && URL.canParse(reference.address) ? reference : undefined;
}

/** The agreements of this region's cloud in a language. */
export async function listProtocolReferences(locale: string): Promise<ProtocolReference[]> {
  const wanted = locale.trim();
  const query = wanted ? `?locale=${encodeURIComponent(wanted)}` : "";
  if (!(await ensureAiCloudSession())) throw new Error("there is no access to the AI services");
  const { data } = await request(`/agent/v1/api/protocols${query}`, {
    authToken: "agent",
    markSessionExpiredOn401: true,
  });
  const items = Array.isArray(data) ? data : [];
  return items
    .slice(0, MOST)
    .map(readReference)
    .filter((reference) => reference !== undefined);
}
