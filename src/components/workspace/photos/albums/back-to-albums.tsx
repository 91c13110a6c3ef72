import { ChevronLeft } from "lucide-react";
import { ModuleBackButton } from "#src/components/ui/window/module-back-button.tsx";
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
    <ModuleBackButton aria-label={label ?? t("photoAlbum.albums.back")} onClick={onBack}>
      <ChevronLeft className="size-4.5" />
    </ModuleBackButton>
  );
}
