import { FileType } from "#shared/device-files.ts";
import { NAS_AGENT_ROOT_BASE, NAS_USER_ROOT } from "#src/constants/nas-paths.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { hasInboundControlCharacters, isRenderableInboundImage } from "#src/utils/inbound-media.ts";

/** Where the pictures of a message may come from: out of the message itself, or from the device's own files. */
const MAX_PENDING_IMAGE_URL_CHARS = 4096;
const THUMBNAIL_PATH = "/api/v1/file/thumbnail";
const THUMBNAIL_PARAMETERS = new Set(["path", "size", "token"]);

const isWithin = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);

/** Whether a file is the user's own or this agent's. */
export function isAttachmentPathInScope(path: string, agentId: string | undefined): boolean {
  const slashed = path.replaceAll("\\", "/");
  const segments = slashed.split("/").filter(Boolean);
  if (!slashed.startsWith("/") || slashed.includes("\0") || segments.includes("..")) return false;
  if (isWithin(slashed, "/data/user") || isWithin(slashed, NAS_USER_ROOT)) return true;
  if (!agentId) return false;
  if (isWithin(slashed, `${NAS_AGENT_ROOT_BASE}/${agentId}`)) return true;
  return segments.some((segment, at) => {
    if (segment !== agentId) return false;
    const above = segments.slice(Math.max(at - 2, 0), at);
    return above.at(-1) === "profiles" || ["agents/data", "data/agents"].includes(above.join("/"));
  });
}

/** An address that needs no request to anybody. */
export function safeInlineImageUrl(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  if (isRenderableInboundImage(value)) return value.trim();
  if (value.length > MAX_PENDING_IMAGE_URL_CHARS || hasInboundControlCharacters(value)) return undefined;
  return value.startsWith("blob:") && value === value.trim() ? value : undefined;
}

type ScopedFile = { path: string; filename: string };

/** The file behind a thumbnail's address. Only its path counts: host and token may be anybody's. */
export function resolveScopedThumbnailFile(url: URL, agentId: string | undefined): ScopedFile | undefined {
  const { pathname, searchParams } = url;
  const [path, ...more] = searchParams.getAll("path");
  const isThumbnail =
    pathname === THUMBNAIL_PATH && [...searchParams.keys()].every((key) => THUMBNAIL_PARAMETERS.has(key));
  if (!isThumbnail || !path || more.length > 0 || hasInboundControlCharacters(path)) return undefined;
  const filename = path.split(/[/\\]/).at(-1) ?? "";
  const isImage = filename !== "" && inferFileType(filename) === FileType.Image;
  return isImage && isAttachmentPathInScope(path, agentId) ? { path, filename } : undefined;
}

/** A picture that may be drawn, from the page's own memory, from the device, or from there when memory has let go. */
export type Picture = { name: string; url?: string | undefined; path?: string | undefined };

export function pictureOfAttachment(
  { name, path, url }: MessageAttachment,
  agentId: string | undefined,
  hasClient: boolean,
): Picture | undefined {
  const direct = safeInlineImageUrl(url);
  const thumbnail = url ? URL.parse(url, "http://device.invalid") : null;
  const stored =
    path && isAttachmentPathInScope(path, agentId)
      ? path
      : thumbnail && resolveScopedThumbnailFile(thumbnail, agentId)?.path;
  const onDevice = hasClient && stored ? stored : undefined;
  return direct || onDevice ? { name, url: direct, path: onDevice } : undefined;
}

type BubbleImages = {
  attachments: readonly MessageAttachment[];
  mediaCount: number;
  agentId: string | undefined;
  client: object | null | undefined;
};

/** The same picture often comes twice, as a file and within the message. The file is shown when all of them can be. */
export function resolveBubbleImageSource({ attachments, mediaCount, agentId, client }: BubbleImages) {
  const images = attachments.filter(({ type }) => type === "image");
  const isCovered =
    images.length > 0 && images.every((image) => pictureOfAttachment(image, agentId, Boolean(client)) !== undefined);
  const showMedia = mediaCount > 0 && !isCovered;
  return {
    attachments: showMedia ? attachments.filter(({ type }) => type !== "image") : attachments,
    showMedia,
    unrenderableImage: images.length > 0 && !isCovered,
  };
}
