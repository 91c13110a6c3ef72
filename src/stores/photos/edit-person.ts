import { t } from "#src/i18n/content.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { VoiceFaceIdentityLink } from "#src/services/local-server/domains/voice-records.ts";
import { settled } from "#src/services/local-server/settled.ts";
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

async function renameLink(client: Client, known: VoiceFaceIdentityLink, name: string) {
  const { voice_person, face_person, revision: expected_revision } = known;
  const pair = { voice_person_id: voice_person.id, face_cluster_id: face_person.id };
  try {
    const { link } = await settled(
      () => client.renameVoiceFaceLink({ ...pair, expected_revision, name }),
      async () => {
        const now = await client.getVoiceFaceLinkByFace(face_person.id);
        return now.link?.voice_person.name === name ? now : undefined;
      },
    );
    return link;
  } catch (cause) {
    throw httpStatusOf(cause) === 409 ? new LinkChangedError(cause) : cause;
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
  const renamed = known && name !== "" && name !== known.voice_person.name ? known : undefined;
  if (renamed && !(await confirmRename(renamed))) return undefined;
  if (!isCurrent()) return undefined;
  const changes = {
    ...(isRenamed && !known && { name }),
    ...(edit.relationship !== undefined && { relationship: edit.relationship }),
  };
  // The link comes last: after it was renamed, another try would take it for changed by somebody else.
  if (Object.keys(changes).length) await client.updateFaceCluster(cluster.id, changes);
  const link = renamed ? await renameLink(client, renamed, name) : known;
  return isCurrent() ? { cluster: { ...cluster, ...changes, ...(isRenamed && { name }) }, link } : undefined;
}
