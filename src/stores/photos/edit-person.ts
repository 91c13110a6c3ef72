import { t } from "#src/i18n/content.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { VoiceFaceIdentityLink } from "#src/services/local-server/domains/voice-records.ts";
import { type FaceCluster, type FaceType, isVoiceFaceIdentityUnsupportedError } from "./people.ts";

type Client = Pick<LocalServerClient, "getVoiceFaceLinkByFace" | "renameVoiceFaceLink" | "updateFaceCluster">;

export type PersonEdit = { name: string; relationship?: string | undefined };
type SaveOptions = {
  /** Both are renamed together, and only if the user wants that. */
  confirmRename: (link: VoiceFaceIdentityLink) => Promise<boolean>;
  /** False once something else is looked at: nothing more happens then. */
  isCurrent: () => boolean;
};
/** Somebody has changed the link meanwhile. It isn't written over. */
export class LinkChangedError extends Error {
  constructor(cause: unknown) {
    super(t("content:photoAlbum.identityLink.changed"), { cause });
  }
}

type Saved = { cluster: FaceCluster; link: VoiceFaceIdentityLink | null };

/** The voice that belongs to a face. A device that knows no such links has none. */
export async function linkOfFace(
  client: Pick<Client, "getVoiceFaceLinkByFace">,
  type: FaceType,
  id: number,
): Promise<VoiceFaceIdentityLink | null> {
  if (type === "pet") return null;
  try {
    return (await client.getVoiceFaceLinkByFace(id)).link;
  } catch (error) {
    if (isVoiceFaceIdentityUnsupportedError(error)) return null;
    throw error;
  }
}

/** Names somebody and says how they belong to the user. A face that is linked to a voice has one name with it. */
export async function savePerson(
  client: Client,
  cluster: FaceCluster,
  edit: PersonEdit,
  known: VoiceFaceIdentityLink | null,
  { confirmRename, isCurrent }: SaveOptions,
): Promise<Saved | undefined> {
  const name = edit.name.trim();
  const isRenamed = name !== "" && name !== cluster.name.trim();
  let link = known;
  if (link && name !== "" && name !== link.voice_person.name) {
    if (!(await confirmRename(link)) || !isCurrent()) return undefined;
    const { voice_person, face_person, revision: expected_revision } = link;
    const pair = { voice_person_id: voice_person.id, face_cluster_id: face_person.id };
    try {
      ({ link } = await client.renameVoiceFaceLink({ ...pair, expected_revision, name }));
    } catch (cause) {
      throw httpStatusOf(cause) === 409 ? new LinkChangedError(cause) : cause;
    }
  }
  if (!isCurrent()) return undefined;
  const changes = {
    ...(isRenamed && !known && { name }),
    ...(edit.relationship !== undefined && { relationship: edit.relationship }),
  };
  if (Object.keys(changes).length) await client.updateFaceCluster(cluster.id, changes);
  return isCurrent() ? { cluster: { ...cluster, ...changes, ...(isRenamed && { name }) }, link } : undefined;
}
