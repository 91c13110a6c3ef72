import { type ReactNode, useId, useState } from "react";
import { useTranslation } from "#src/i18n/content.ts";

type AlbumSectionProps = { title: string; action?: ReactNode; className?: string; children: ReactNode };

/** A part of the albums' page, which can be folded. */
export function AlbumSection({ title, action, className = "", children }: AlbumSectionProps) {
  const { t } = useTranslation("content");
  const [isFolded, setFolded] = useState(false);
  const id = useId();
  return (
    <section aria-labelledby={id} className={`group/section min-w-0 ${className}`}>
      <header className="mb-2 flex h-8 items-center gap-1">
        <h2 id={id} className="truncate text-title font-medium">
          {title}
        </h2>
        <button
          type="button"
          aria-label={t(isFolded ? "photoAlbum.albums.unfold" : "photoAlbum.albums.fold", { name: title })}
          aria-expanded={!isFolded}
          className={`grid size-6 cursor-pointer place-items-center rounded-control transition-opacity hover:bg-fill focus-visible:opacity-100 ${
            isFolded ? "" : "shown-near group-hover/section:opacity-100"
          }`}
          onClick={() => setFolded(!isFolded)}
        >
          <svg
            aria-hidden
            viewBox="0 0 9 8"
            className={`h-1.5 w-2 fill-current text-rest transition-transform ${isFolded ? "-rotate-90" : ""}`}
          >
            <path d="M0 1h9L4.5 7z" />
          </svg>
        </button>
        <span className="ms-auto">{action}</span>
      </header>
      {!isFolded && children}
    </section>
  );
}
