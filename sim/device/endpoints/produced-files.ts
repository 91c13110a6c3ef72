import { constant, count, filledText, list, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { ChatSession } from "../chat/state.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { entryOf } from "../files/folder.ts";
import { categoryOf } from "../files/kinds.ts";
import { ok } from "../replies.ts";

const delivered = record({
  source: constant("produced"),
  items: list(record({ path: filledText(4096), name: filledText(1024), mtime: count })),
});

/** Newest first, and only what still lies where it was put. */
async function filesOf({ turns }: ChatSession, { files }: Device, fits: (name: string) => boolean) {
  const cards = turns.flat().flatMap((row) => row.chat_attachments ?? []);
  const items = cards
    .filter(({ kind }) => kind === "content.media")
    .flatMap(({ payload }) => delivered(payload)?.items ?? []);
  const found = await Promise.all(
    [...new Map(items.map((item) => [item.path, item])).values()]
      .filter(({ name }) => fits(name))
      .map(async (file) => {
        const entry = await entryOf(files, file.path);
        return entry && { ...file, size: entry.size };
      }),
  );
  return found.filter((file) => file !== undefined).toSorted((a, b) => b.mtime - a.mtime);
}

export const producedFileEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/chat/agents/:agent/produced-files", noBody, async ({ params, query }, device) => {
    const words = (query.get("q") ?? "").toLowerCase();
    const category = query.get("category");
    const fits = (name: string) =>
      name.toLowerCase().includes(words) && (category === null || categoryOf(name) === category);
    const sections = [];
    for (const session of device.chat.sessions.values()) {
      const { id, agent_id, title, updated_at } = session.view;
      if (agent_id !== params.agent) continue;
      const files = await filesOf(session, device, fits);
      if (files.length > 0) sections.push({ session_id: id, session_title: title, updated_at, files });
    }
    const limit = Math.min(Math.max(Number(query.get("limit")) || 20, 1), 100);
    const start = Number(query.get("cursor")) || 0;
    const newest = sections.toSorted((a, b) => b.updated_at - a.updated_at);
    const next = start + limit;
    return ok({ sessions: newest.slice(start, next), next_cursor: next < newest.length ? String(next) : "" });
  }),
];
