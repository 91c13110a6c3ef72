import { t } from "#src/i18n/content.ts";
import { type FaceCluster, isRelationship } from "#src/stores/photos/people.ts";

export const personName = ({ name }: Pick<FaceCluster, "name">): string =>
  name.trim() || t("content:photoAlbum.people.unnamed");

export const relationshipText = (relationship: string): string =>
  isRelationship(relationship) ? t(`content:photoAlbum.relationship.${relationship}`) : relationship;
