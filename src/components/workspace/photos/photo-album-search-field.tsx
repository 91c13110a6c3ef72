import { SearchField } from "#src/components/ui/search-field.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type PhotoAlbumSearchFieldProps = { query: string; onQueryChange: (query: string) => void };

/** Searches for what pictures show, not for their names. */
export function PhotoAlbumSearchField({ query, onQueryChange }: PhotoAlbumSearchFieldProps) {
  const { t } = useTranslation("content");
  return (
    <SearchField
      value={query}
      onValueChange={onQueryChange}
      ariaLabel={t("photoAlbum.search")}
      placeholder={t("photoAlbum.searchPlaceholder")}
      clearLabel={t("photos.clearSearch")}
      showClear={query.trim() !== ""}
      inputClassName="text-ellipsis"
    />
  );
}
