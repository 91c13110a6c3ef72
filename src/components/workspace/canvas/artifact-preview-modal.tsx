import { X } from "lucide-react";
import { useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { useFilePreview } from "#src/components/preview/file-preview-context.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Drawer, DrawerClose, DrawerContent, DrawerDescription, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { type ContentItem, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { typeMetaOf } from "./type-meta.ts";

/** A quick look at the chosen artifact. */
export function ArtifactPreviewModal() {
  const { t } = useTranslation();
  const isWide = useBreakpoint("md");
  const item = useWorkspaceStore(({ contentItems, artifactPreviewId }) =>
    artifactPreviewId ? contentItems.find(({ id }) => id === artifactPreviewId) : undefined,
  );
  const close = useWorkspaceStore((state) => state.closeArtifactPreview);
  if (!item) return null;
  if (isWide)
    return (
      <Modal
        open
        onClose={close}
        title={item.title}
        width="max-w-240"
        className="h-[70vh]"
        bodyClassName="flex min-h-0 flex-1 flex-col items-center justify-center"
      >
        <PreviewBody item={item} />
      </Modal>
    );
  return (
    <Drawer open onOpenChange={(open) => !open && close()}>
      <DrawerContent className="h-[85vh] max-h-none pb-[env(safe-area-inset-bottom)]">
        <header className="flex h-12 shrink-0 items-center gap-3 pr-2 pl-5">
          <DrawerTitle className="min-w-0 flex-1 truncate">{item.title}</DrawerTitle>
          <DrawerClose
            aria-label={t("close")}
            className="grid size-9 place-items-center rounded-control text-secondary"
          >
            <X className="size-4" strokeWidth={1.75} aria-hidden />
          </DrawerClose>
        </header>
        <DrawerDescription className="sr-only">{t("artifact.previewTitle")}</DrawerDescription>
        <div className="flex min-h-0 flex-1 flex-col items-center justify-center p-5">
          <PreviewBody item={item} />
        </div>
      </DrawerContent>
    </Drawer>
  );
}

function PreviewBody({ item }: { item: ContentItem }) {
  const { t } = useTranslation();
  const preview = useFilePreview();
  const close = useWorkspaceStore((state) => state.closeArtifactPreview);
  const { id, title, type, size } = item;
  const [broken, setBroken] = useState<string>();
  const picture = type === "image" ? (item.thumbnail ?? item.preview) : undefined;
  if (picture && picture !== broken)
    return (
      <DevicePicture
        src={picture}
        fit="contain"
        className="min-h-0 max-w-full flex-1 object-contain"
        onError={() => setBroken(picture)}
      />
    );
  const open = () => {
    close();
    preview?.openFilePreview(id, { filename: title });
  };
  return (
    <div className="grid justify-items-center gap-1 text-center">
      <p className="text-title font-semibold wrap-anywhere">{title}</p>
      <p className="text-footnote text-tertiary">{[t(typeMetaOf(type).labelKey), size].filter(Boolean).join(" · ")}</p>
      <p className="text-footnote text-secondary">{t("artifact.previewComingSoon")}</p>
      {preview && (
        <Button className="mt-4" onClick={open}>
          {t("artifact.open")}
        </Button>
      )}
    </div>
  );
}
