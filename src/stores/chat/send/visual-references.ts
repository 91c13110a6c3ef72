import { waitAtMost } from "#shared/within-time.ts";
import type { MediaReference } from "#src/utils/media/prepare-message-media.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import type { Message, MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { prepareSendMedia } from "./pictures.ts";

/** The message waits no longer for a picture from the library. */
const LONGEST_LOOK_MS = 2000;

/** The picture by which a camera is to recognise something. */
export type VisualReferenceDraft = {
  kind: "object" | "person" | "pet" | "scene";
  label: string;
  uri: string;
  mimeType: string;
};

/** What devices tell in different words. */
type Loose = Readonly<Record<string, unknown>>;
const told = (record: Loose, ...fields: string[]): string | undefined =>
  fields.map((field) => record[field]).find((value): value is string => typeof value === "string" && value !== "");

/** What the photo library of a device tells. */
export type PhotoLibrary = {
  listFaceClusters: (query: { type: "human" | "pet"; hidden: false; limit: number }) => Promise<{ clusters: Loose[] }>;
  listAlbums: () => Promise<{ title?: string | undefined; cover_path?: string | undefined }[]>;
  listSceneCategoryCounts: () => Promise<{ categories: Loose[] }>;
  getViewUrl: (path: string) => string;
};

/** In the languages of the pages. */
const CAMERA =
  /\b(?:web)?cam(?:era)?s?\b|kamera|c[aá]maras?\b|caméras?\b|(?:foto|tele|video)camer[ae]\b|摄像头|摄像机|监控|攝影機|監視器|カメラ|카메라/i;
const LOOKING = [
  /\b(?:look|watch|search|find|spot|detect|track|recogni[sz]e?|notify|alert)(?:s|es|ing)?\b|\b(?:tell me|let me know)\b/,
  /\b(?:such|find|erkenn|beobacht|achte|verfolg|meld|benachrichtig|alarmier|entdeck)|\bbescheid\b|\bsag(?:e)? (?:mir|uns)\b/,
  /\b(?:busca|encuentra|reconoce|detecta|vigila|sigue|av[ií]sa)|\bd[ií](?:me|nos)\b/,
  /\b(?:cherche|trouve|reconna|détect|surveill|repère|prévien|préven|averti)|\bdis-(?:moi|nous)\b/,
  /\b(?:cerca|trova|riconosc|rileva|sorveglia|segui|avvis|avvert)|\bdi(?:mmi|cci)\b/,
  /找|搜|识别|辨識|盯|留意|看到|发现|發現|检测|偵測|跟踪|追蹤|提醒|通知|告诉我|告訴我/,
  /探|見つけ|見張|検出|認識|追跡|知らせ|教えて|通知/,
  /찾|감지|인식|지켜|추적|알려|알림/,
];

/**
 * Only then does a picture serve a camera; in any other message it is there to be talked about. Both stand in one
 * sentence: "Which camera should I buy? Find me three" is about something else.
 */
export const isCameraVisualReferenceRequest = (text: string): boolean =>
  text
    .split(/[.!?。！？\n]+/)
    .some((sentence) => CAMERA.test(sentence) && LOOKING.some((words) => words.test(sentence.toLowerCase())));

export function resolveExplicitAttachmentVisualReferenceDraft(
  text: string,
  attachments: readonly MessageAttachment[],
): VisualReferenceDraft | null {
  const [picture, ...others] = attachments.filter(({ type }) => type === "image");
  if (!isCameraVisualReferenceRequest(text) || !picture?.url || others.length > 0) return null;
  return {
    kind: "object",
    label: picture.name.trim() || "attached-image",
    uri: picture.url,
    mimeType: "image/jpeg",
  };
}

/** The one person, pet, album or scene that the text names. Several can't be told apart, so they give none. */
export async function resolveAlbumVisualReferenceDraft(
  client: PhotoLibrary,
  text: string,
): Promise<VisualReferenceDraft | null> {
  if (!isCameraVisualReferenceRequest(text)) return null;
  const [people, pets, albums, scenes] = await Promise.all([
    client.listFaceClusters({ type: "human", hidden: false, limit: 200 }),
    client.listFaceClusters({ type: "pet", hidden: false, limit: 200 }),
    client.listAlbums(),
    client.listSceneCategoryCounts(),
  ]);
  type Candidate = [kind: VisualReferenceDraft["kind"], label: string | undefined, path: string | undefined];
  const candidates: Candidate[] = [
    ...people.clusters.map((face): Candidate => ["person", told(face, "name"), told(face, "cover_file_path")]),
    ...pets.clusters.map((face): Candidate => ["pet", told(face, "name"), told(face, "cover_file_path")]),
    ...albums.map((album): Candidate => ["object", album.title, album.cover_path]),
    ...scenes.categories.map((scene): Candidate => [
      "scene",
      told(scene, "display_zh"),
      told(scene, "cover_file_path", "cover_path", "file_path"),
    ]),
  ];
  const named = candidates.flatMap(([kind, name, path]) => {
    const label = name?.trim();
    return label && path && text.includes(label) ? [{ kind, label, path }] : [];
  });
  const [only] = named;
  if (!only || named.length > 1) return null;
  return { kind: only.kind, label: only.label, uri: client.getViewUrl(only.path), mimeType: "image/jpeg" };
}

/**
 * The picture by which a camera is to recognise what the message speaks of, in full: a camera can't open the addresses
 * of this screen. The message never waits in vain for it, and goes without one that can't be had.
 */
export async function cameraReferenceOf(message: Message, media: readonly MediaReference[]): Promise<unknown> {
  const { content, attachments = [], cameraVisualReference } = message;
  if (cameraVisualReference !== undefined || !isCameraVisualReferenceRequest(content)) return cameraVisualReference;
  const inFull = (draft: VisualReferenceDraft | null, picture: MediaReference | undefined) =>
    draft && picture ? { ...draft, uri: picture.uri, mimeType: picture.mime } : undefined;
  const pictures = attachments.filter(({ type }) => type === "image");
  if (pictures.length > 0) {
    const shown = pictures.map((picture) => ({ ...picture, url: media[0]?.uri ?? "" }));
    return inFull(resolveExplicitAttachmentVisualReferenceDraft(content, shown), media[0]);
  }
  const client = getCurrentLocalServerClient();
  if (!client) return undefined;
  try {
    const library: PhotoLibrary = {
      listFaceClusters: (query) => client.listFaceClusters(query),
      listAlbums: () => client.listAlbums(),
      listSceneCategoryCounts: () => client.listSceneCategoryCounts(),
      getViewUrl: (path) => path,
    };
    const look = async () => {
      const found = await resolveAlbumVisualReferenceDraft(library, content);
      if (!found) return undefined;
      const { media: covers } = await prepareSendMedia([{ type: "image", name: found.label, path: found.uri }]);
      return inFull(found, covers[0]);
    };
    return await waitAtMost(LONGEST_LOOK_MS, look());
  } catch (error) {
    console.warn("[chat] no picture was found for the camera:", error);
    return undefined;
  }
}
