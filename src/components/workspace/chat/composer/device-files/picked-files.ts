import type { NasFileItem } from "#shared/device-files.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { canReadRoot, type Consents, type TreeRoot } from "#src/services/device-files/roots.ts";
import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import { chatAttachmentRoom, isChatAttachmentLimited } from "#src/stores/chat/attachments.ts";
import { assertChatSendContext, contextLibraryFromAttachments } from "#src/utils/chat/context.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { toContextAttachment } from "#src/stores/context-chat/attachments.ts";
import { stripAgentOutputSessionBucket } from "#src/utils/device-files/display-path.ts";

const withoutEnd = (path: string): string => trimEnd(path, "/");
const holdsAgents = ({ kind }: TreeRoot): boolean => kind === "agent-space";

/** The user's own files come first. Of disks, only those that the user has opened: nothing else of them may be read. */
export function pickerRoots(roots: readonly TreeRoot[], consented: Consents): TreeRoot[] {
  const readable = roots.filter((root) => canReadRoot(root, consented));
  return readable.toSorted((one, other) => Number(other.kind === "user") - Number(one.kind === "user"));
}

/** Whether a message from there can take whole folders along. */
export const canPickContextFolder = (entryId: ChatEntryId): boolean => isChatAttachmentLimited(entryId);

/** What lies in the roots can be taken along, but neither they themselves nor the whole home of an agent. */
export function canPick(path: string, roots: readonly TreeRoot[]): boolean {
  const wanted = withoutEnd(path);
  if (roots.some((root) => withoutEnd(root.path) === wanted)) return false;
  const holders = roots.filter((root) => wanted.startsWith(`${withoutEnd(root.path)}/`));
  const isAgentHome = (root: TreeRoot) =>
    holdsAgents(root) && !wanted.slice(withoutEnd(root.path).length + 1).includes("/");
  return holders.length > 0 && !holders.some(isAgentHome);
}

function rootOf(path: string, roots: readonly TreeRoot[]): TreeRoot | undefined {
  return roots
    .filter((one) => path === one.path || path.startsWith(`${withoutEnd(one.path)}/`))
    .toSorted((one, other) => other.path.length - one.path.length)[0];
}

type Agents = readonly { id: string; name: string }[];

/** A folder as the user knows it: an agent's home has the agent's name. */
function shownPath(folder: string, root: TreeRoot, agents: Agents): string {
  const [, first, ...others] = folder.slice(withoutEnd(root.path).length).split("/");
  const agent = holdsAgents(root) ? agents.find(({ id }) => id === first) : undefined;
  return [root.label, ...(first ? [agent?.name || first] : []), ...others].join("/");
}

/** The folder that the item lies in, as the tree calls it. */
export function placeOf(path: string, roots: readonly TreeRoot[], agents: Agents): string {
  const seen = stripAgentOutputSessionBucket(path);
  const folder = seen.slice(0, seen.lastIndexOf("/"));
  const root = rootOf(path, roots);
  return root ? shownPath(folder, root, agents) : folder || "/";
}

/** What the tree calls the item. */
export function nameOf({ path, filename }: NasFileItem, roots: readonly TreeRoot[], agents: Agents): string {
  const root = rootOf(path, roots);
  const isAgentHome = root && holdsAgents(root) && withoutEnd(path) === `${withoutEnd(root.path)}/${filename}`;
  return (isAgentHome && agents.find(({ id }) => id === filename)?.name) || filename;
}

/** The folder and all above it that the tree shows. */
export function foldersTo(path: string, roots: readonly TreeRoot[]): string[] {
  const root = rootOf(path, roots);
  if (!root) return [];
  const above: string[] = [root.path];
  for (let at = withoutEnd(path); at.length > withoutEnd(root.path).length; at = at.slice(0, at.lastIndexOf("/")))
    above.push(at);
  return above;
}

/** All that was picked and isn't in the message yet, or "limit": half of a choice would surprise. */
export function pickedAttachments(
  items: Iterable<NasFileItem>,
  pending: readonly MessageAttachment[],
  thumbnailOf: (path: string) => string,
): MessageAttachment[] | "limit" {
  const known = new Set(pending.map(({ path }) => path));
  const added = [...items]
    .filter(({ path }) => !known.has(path))
    .map(({ path, filename: name, is_dir: isDir, file_type: fileType, size }) => ({
      ...toContextAttachment({ path, name, isDir, fileType }, thumbnailOf),
      size,
    }));
  if (added.length > chatAttachmentRoom(pending.length)) return "limit";
  // Fails now rather than when the message is sent.
  const references = contextLibraryFromAttachments([...pending, ...added]);
  assertChatSendContext(references && [references]);
  return added;
}
