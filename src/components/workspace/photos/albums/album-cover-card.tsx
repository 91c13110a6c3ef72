import { BookImage, type LucideIcon } from "lucide-react";
import { type ReactNode } from "react";
import { PictureOr } from "#src/components/preview/device-picture.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

type AlbumCoverProps = {
  client: LocalServerClient;
  /** Of several, the first that can be loaded. */
  src: string | readonly string[] | undefined;
  icon?: LucideIcon;
  small?: boolean;
};

/** The picture of an album. One that can't be loaded gives way, and a new one is tried. */
export const AlbumCover = ({ client, src, icon: Icon = BookImage, small = false }: AlbumCoverProps) =>
  [src ?? []].flat().reduceRight<ReactNode>(
    (instead, one) => <PictureOr client={client} src={one} className="size-full object-cover" instead={instead} />,
    <span className="grid size-full place-items-center bg-fill text-rest">
      <Icon className={small ? "size-5" : "size-8 max-w-3/5"} strokeWidth={1.25} aria-hidden />
    </span>,
  );

type AlbumCardProps = AlbumCoverProps & {
  title: string;
  subtitle: string;
  /** In place of a photo. */
  cover?: ReactNode;
  onClick: () => void;
};

/** A square card that opens an album. Its words are light only on a picture. */
export const AlbumCard = ({ title, subtitle, cover, onClick, ...picture }: AlbumCardProps) => (
  <button
    type="button"
    data-tooltip-disabled="true"
    className="group relative block size-50 cursor-pointer overflow-hidden rounded-[14px] text-start"
    onClick={onClick}
  >
    {cover ?? <AlbumCover {...picture} />}
    <span className="absolute inset-x-0 bottom-0 flex h-21 flex-col justify-end p-3 group-has-[img]:bg-linear-to-t group-has-[img]:from-shade-photo group-has-[img]:from-68% group-has-[img]:text-over-photo">
      <span dir="auto" className="truncate text-title leading-6 font-medium">
        {title}
      </span>
      <span className="h-4.5 truncate text-caption font-medium">{subtitle}</span>
    </span>
  </button>
);
