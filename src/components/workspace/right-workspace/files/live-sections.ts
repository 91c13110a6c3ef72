import { BoundedMap } from "#shared/bounded-map.ts";
import { sameStanding } from "#shared/same-standing.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { ProducedFileSection } from "#src/services/local-server/index.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { madeAt, type ProducedFile, producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";

export const PAGE_LIMIT = 20;
const MAX_LIVE_SESSION_CANDIDATES = 50;
const MAX_LIVE_FILES_PER_SESSION = 100;
const MAX_LIVE_FILE_CANDIDATES_PER_SESSION = 300;
const MAX_LIVE_FILE_PATH_LENGTH = 4096;
const MAX_LIVE_FILE_NAME_LENGTH = 512;

const isUsable = ({ path, name }: Partial<ProducedFile>) =>
  typeof path === "string" &&
  typeof name === "string" &&
  path !== "" &&
  name !== "" &&
  path.length <= MAX_LIVE_FILE_PATH_LENGTH &&
  name.length <= MAX_LIVE_FILE_NAME_LENGTH;

/** Conversations are dated in milliseconds, the files and lists of some devices in seconds. */
const latest = (...times: number[]) => times.reduce((a, b) => (madeAt(b) > madeAt(a) ? b : a), 0);
const newestFirst = (sections: readonly ProducedFileSection[]) =>
  sections.toSorted((a, b) => madeAt(b.updated_at) - madeAt(a.updated_at));

function filesOf(messages: readonly Message[]): ProducedFile[] {
  const files = new Map<string, ProducedFile>();
  let examined = 0;
  for (let at = messages.length - 1; at >= 0; at--) {
    const attachments = messages[at]?.chatAttachments;
    if (!attachments?.length) continue;
    for (const file of producedFilesView(attachments).toReversed()) {
      if (files.size >= MAX_LIVE_FILES_PER_SESSION || examined >= MAX_LIVE_FILE_CANDIDATES_PER_SESSION)
        return [...files.values()];
      examined++;
      if (isUsable(file) && !files.has(file.path)) files.set(file.path, file);
    }
  }
  return [...files.values()];
}

type Known = { messages: readonly Message[]; lists: readonly unknown[]; files: ProducedFile[] };

const sameItems = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, at) => item === b[at]);

/**
 * The files of an agent in the conversations that are loaded, so that a new one is listed at once. Nothing is looked
 * through again, and the answer stays the same one, while an agent only writes.
 */
export class LiveSections {
  readonly #known = new BoundedMap<string, Known>(MAX_LIVE_SESSION_CANDIDATES);
  #asked: readonly unknown[] = [];
  #last: readonly ProducedFileSection[] = [];

  read(
    agentId: string,
    messagesByConv: Readonly<Record<string, readonly Message[]>>,
    conversationsByAgent: Readonly<Record<string, readonly Conversation[]>>,
  ): readonly ProducedFileSection[] {
    const asked = [agentId, messagesByConv, conversationsByAgent];
    if (sameItems(this.#asked, asked)) return this.#last;
    this.#asked = asked;
    const conversations = new Map(
      Object.values(conversationsByAgent).flatMap((list) =>
        list.map((conversation) => [conversation.id, conversation]),
      ),
    );
    const updatedAt = (id: string) => conversations.get(id)?.updatedAt || 0;
    const candidates = Object.keys(messagesByConv)
      .filter((id) => conversations.get(id)?.agentId === agentId || id.includes(`:${agentId}:`))
      .toSorted((a, b) => updatedAt(b) - updatedAt(a))
      .slice(0, MAX_LIVE_SESSION_CANDIDATES);

    const sections: ProducedFileSection[] = [];
    for (const id of candidates) {
      if (sections.length >= PAGE_LIMIT) break;
      const files = this.#filesOf(id, messagesByConv[id] ?? []);
      if (files.length === 0) continue;
      const newest = latest(updatedAt(id), ...files.map(({ mtime }) => mtime || 0));
      sections.push({ session_id: id, session_title: conversations.get(id)?.title ?? "", updated_at: newest, files });
    }
    const next = newestFirst(sections);
    const isSame = next.length === this.#last.length && next.every((one, at) => sameStanding(one, this.#last[at]));
    if (!isSame) this.#last = next;
    return this.#last;
  }

  #filesOf(id: string, messages: readonly Message[]): ProducedFile[] {
    const known = this.#known.get(id);
    if (known?.messages === messages) return known.files;
    const lists = messages.flatMap(({ chatAttachments }) => (chatAttachments?.length ? [chatAttachments] : []));
    const files =
      known && sameItems(known.lists, lists)
        ? known.files
        : filesOf(messages).toSorted((a, b) => (b.mtime || 0) - (a.mtime || 0));
    this.#known.set(id, { messages, lists, files });
    return files;
  }
}

/** Files of the same path are one file, of which the later section knows more. */
export function mergeSections(
  listed: readonly ProducedFileSection[],
  live: readonly ProducedFileSection[],
): readonly ProducedFileSection[] {
  if (live.length === 0) return listed;
  const merged = new Map(listed.map((section) => [section.session_id, section]));
  for (const section of live) {
    const before = merged.get(section.session_id);
    const files = new Map([...(before?.files ?? []), ...section.files].map((file) => [file.path, file]));
    merged.set(section.session_id, {
      ...section,
      session_title: section.session_title || before?.session_title || "",
      updated_at: latest(section.updated_at, before?.updated_at ?? 0),
      files: [...files.values()],
    });
  }
  return newestFirst([...merged.values()]);
}
