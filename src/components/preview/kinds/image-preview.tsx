import { type ComponentProps, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useDevicePlayUrl } from "#src/hooks/use-device-play-url.ts";
import { isSvg } from "#src/utils/media/image-names.ts";
import { putOnWhite } from "../device-picture.tsx";
import { DrawingPreview } from "./drawing-preview.tsx";
import type { KindInputs } from "./kind-inputs.ts";
import { OriginalPhoto } from "./original-photo.tsx";

/** Pictures that every browser draws from their own file. Of others the device has a copy. */
const DRAWN = /\.(?:jpe?g|png|gif|webp|bmp|avif|ico)$/i;
const LARGE = 1440;

export const ImagePreview = (file: KindInputs) =>
  isSvg(undefined, file.filename) ? (
    <DrawingPreview key={file.path} {...file} />
  ) : (
    <PhotoPreview key={file.preservePreviousImage ? "" : file.path} {...file} />
  );

function PhotoPreview(file: KindInputs) {
  const { client, path, filename } = file;
  const [tried, setTried] = useState({ path, failures: 0 });
  if (tried.path !== path) setTried({ path, failures: 0 });
  const [openedAt] = useState(Date.now);
  /** What is in view until the next one can take its place. */
  const [seen, setSeen] = useState<{ address: string; name: string }>();
  const original = useDevicePlayUrl(client, path);
  const copy = client.getThumbnailUrl(path, LARGE, openedAt);
  const address = original && (DRAWN.test(filename) ? [original, copy] : [copy])[tried.failures];
  // Whoever reads all of it finds out why there is nothing to be seen.
  if (original && !address) return <OriginalPhoto key={path} {...file} />;
  const isNew = address !== undefined && address !== seen?.address;
  return (
    <div className="grid h-full min-h-0 place-items-center p-6">
      {seen && <Photo {...seen} onLoad={putOnWhite} />}
      {isNew && (
        <Photo
          key={address}
          address={address}
          name={filename}
          isComing={seen !== undefined}
          onLoad={() => setSeen({ address, name: filename })}
          onError={() => setTried({ ...tried, failures: tried.failures + 1 })}
        />
      )}
    </div>
  );
}

type PhotoProps = Pick<ComponentProps<"img">, "onLoad" | "onError"> & {
  address: string;
  name: string;
  isComing?: boolean;
};

const Photo = ({ address, name, isComing = false, ...events }: PhotoProps) => (
  <img
    src={address}
    alt={name}
    decoding="async"
    className={cn(
      "col-start-1 row-start-1 max-h-full min-h-0 max-w-full rounded-control object-contain",
      isComing && "invisible",
    )}
    {...events}
  />
);
