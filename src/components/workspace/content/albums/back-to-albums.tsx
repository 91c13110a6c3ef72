import { ChevronLeft } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type BackToAlbumsProps = {
  /** Where it leads, if not to the albums. */
  label?: string | undefined;
  onBack: () => void;
};

/** Leads every page of an album, and the bin, back to the list of albums. */
export function BackToAlbums({ label, onBack }: BackToAlbumsProps) {
  const { t } = useTranslation("content");
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      className="-ms-2"
      aria-label={label ?? t("photoAlbum.albums.back")}
      onClick={onBack}
    >
      <ChevronLeft className="size-4.5" />
    </Button>
  );
}
