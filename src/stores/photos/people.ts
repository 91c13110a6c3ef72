import { httpStatusOf, type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { type FaceCluster, readFaceCluster } from "#src/services/local-server/domains/photos.ts";
import type { LinkFacePerson } from "#src/services/local-server/domains/voice-records.ts";

export type { FaceCluster };
export type FaceType = "human" | "pet";

/** So many are told at once. */
const PAGE = 200;
/** Nobody looks through more faces. */
const MOST_PAGES = 10;

type Lists = Pick<LocalServerClient, "listFaceClusters">;

export async function listFaces(
  client: Lists,
  type: FaceType,
  hidden: boolean,
  limit = PAGE * MOST_PAGES,
): Promise<FaceCluster[]> {
  const found = new Map<number, FaceCluster>();
  const size = Math.min(limit, PAGE);
  for (let offset = 0; offset < limit; offset += size) {
    const { clusters } = await client.listFaceClusters({ type, hidden, limit: size, ...(offset > 0 && { offset }) });
    const before = found.size;
    for (const row of clusters) {
      const face = readFaceCluster(row);
      if (face) found.set(face.id, face);
    }
    // Some devices tell the same ones again.
    if (clusters.length < size || found.size === before) break;
  }
  return [...found.values()].filter((one) => one.hidden === hidden);
}

export const photoCountOf = ({ photo_count, size }: FaceCluster): number => photo_count ?? size ?? 0;

/** Somebody as a link of a face and a voice has them. */
const clusterOf = ({ photo_count, cover_face_id, cover_file_id, cover_file_path, ...person }: LinkFacePerson) => ({
  id: person.id,
  name: person.name,
  hidden: person.hidden,
  relationship: "",
  updated_at: 0,
  photo_count,
  size: photo_count,
  ...(cover_face_id && { cover_face_id }),
  ...(cover_file_id && { cover_file_id }),
  ...(cover_file_path && { cover_file_path }),
});

type Resolving = Pick<LocalServerClient, "getVoiceFaceLinkByFace" | "listFaceClusters" | "listFaceUserLabels">;

/** Somebody as the device has them now, also hidden ones, and those beyond its lists whose face belongs to a voice. */
export async function resolveLinkedFaceCluster(client: Resolving, id: number): Promise<FaceCluster | undefined> {
  const linked = await client.getVoiceFaceLinkByFace(id).catch(() => undefined);
  const listed = async () => {
    for (const hidden of [false, true]) {
      const found = (await listFaces(client, "human", hidden)).find((one) => one.id === id);
      if (!found) continue;
      const labels = await client.listFaceUserLabels([id]).catch((): Record<string, string> => ({}));
      const name = labels[String(id)];
      return name ? { ...found, name } : found;
    }
    return undefined;
  };
  const person = linked?.link?.face_person;
  return person?.id === id ? clusterOf(person) : listed();
}

/** Opens somebody at once by what a link says of them, and then as the device has them. */
export async function deliverFaceClusterDeepLink(
  client: Resolving,
  id: number,
  placeholder: FaceCluster | undefined,
  onCluster: (cluster: FaceCluster) => void,
): Promise<boolean> {
  const isKnown = placeholder?.id === id;
  if (isKnown) onCluster(placeholder);
  const found = await resolveLinkedFaceCluster(client, id);
  if (found) onCluster(found);
  return isKnown || found !== undefined;
}

/** Whether a failure means that the device knows no links between faces and voices. */
export function isVoiceFaceIdentityUnsupportedError(error: unknown): boolean {
  const isNamed =
    error instanceof LocalServerError && ["unsupported", "capability_not_supported"].includes(error.errorType ?? "");
  return isNamed || [404, 405, 501].includes(httpStatusOf(error) ?? 0);
}

/** How somebody belongs to the user. Others are told in the user's own words. */
export const RELATIONSHIPS = [
  "self",
  "partner",
  "daughter",
  "son",
  "mother",
  "father",
  "grandmother",
  "grandfather",
  "sister",
  "brother",
  "friend",
  "colleague",
] as const;
export type Relationship = (typeof RELATIONSHIPS)[number];

export const isRelationship = (value: string): value is Relationship =>
  (RELATIONSHIPS as readonly string[]).includes(value);

export type RelationshipSelection = { preset: Relationship | ""; customText: string; customMode: boolean };

export function resolveRelationshipSelection(relationship: string): RelationshipSelection {
  const current = relationship.trim();
  const preset = isRelationship(current) ? current : "";
  if (preset || !current) return { preset, customText: "", customMode: false };
  return { preset: "", customText: current, customMode: true };
}

/** Somebody of the lists as the device has them now; nobody beyond the first of each. */
export async function findFace(client: Lists, type: FaceType, id: number): Promise<FaceCluster | undefined> {
  const lists = await Promise.all([false, true].map((hidden) => listFaces(client, type, hidden)));
  return lists.flat().find((one) => one.id === id);
}

/** Somebody else who has the name that this one gets. */
export async function findNamesake(
  client: Lists,
  type: FaceType,
  { id, name: before }: FaceCluster,
  name: string,
): Promise<FaceCluster | undefined> {
  const plain = (text: string) => text.trim().toLocaleLowerCase();
  if (!plain(name) || plain(name) === plain(before)) return undefined;
  const others = await listFaces(client, type, false).catch(() => []);
  return others.find((one) => one.id !== id && plain(one.name) === plain(name));
}
