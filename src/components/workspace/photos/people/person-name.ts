import { t } from "#src/i18n/content.ts";
import { type FaceCluster, isRelationship } from "#src/stores/photos/people.ts";

export const personName = ({ name }: Pick<FaceCluster, "name">): string =>
  name.trim() || t("content:photoAlbum.people.unnamed");

type Saying = "hiddenToast" | "mergeQuestion" | "mergeDescription" | "merged";
/** A sentence about somebody. The question that stands in the place of a name says nothing within one. */
export const sayOfPerson = (what: Saying, { name }: Pick<FaceCluster, "name">): string =>
  name.trim()
    ? t(`content:photoAlbum.people.${what}`, { name: name.trim() })
    : t(`content:photoAlbum.people.unnamedFace.${what}`);

export const relationshipText = (relationship: string): string =>
  isRelationship(relationship) ? t(`content:photoAlbum.relationship.${relationship}`) : relationship;
