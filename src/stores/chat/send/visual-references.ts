import type { MessageAttachment } from "../timeline/records.ts";

/** The picture by which a camera is to recognise something. */
export type VisualReferenceDraft = {
  kind: "object" | "person" | "pet" | "scene";
  label: string;
  uri: string;
  mimeType: "image/jpeg";
};

type FaceCluster = { name?: string | undefined; cover_file_path?: string | undefined };

/** What the photo library of a device tells. */
export type PhotoLibrary = {
  listFaceClusters: (query: {
    type: "human" | "pet";
    hidden: false;
    limit: number;
  }) => Promise<{ clusters: FaceCluster[] }>;
  listAlbums: () => Promise<{ title?: string | undefined; cover_path?: string | undefined }[]>;
  listSceneCategoryCounts: () => Promise<{
    categories: {
      display_zh?: string | undefined;
      cover_file_path?: string | undefined;
      cover_path?: string | undefined;
      file_path?: string | undefined;
    }[];
  }>;
  getViewUrl: (path: string) => string;
};

const CAMERA = /\b(web)?cam(era)?s?\b|摄像头|摄像机|监控|攝影機/i;
const LOOKING =
  /\b(?:look|watch|search|find|spot|detect|track|recogni[sz]e?|notify|alert)(?:s|es|ing)?\b|\b(?:tell me|let me know)\b|找|搜|识别|盯|留意|看到|发现|检测|跟踪|提醒|通知/i;

/** Only then does a picture serve a camera; in any other message it is there to be talked about. */
export function isCameraVisualReferenceRequest(text: string): boolean {
  return CAMERA.test(text) && LOOKING.test(text);
}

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
    ...people.clusters.map((face): Candidate => ["person", face.name, face.cover_file_path]),
    ...pets.clusters.map((face): Candidate => ["pet", face.name, face.cover_file_path]),
    ...albums.map((album): Candidate => ["object", album.title, album.cover_path]),
    ...scenes.categories.map((scene): Candidate => [
      "scene",
      scene.display_zh,
      scene.cover_file_path || scene.cover_path || scene.file_path,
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
