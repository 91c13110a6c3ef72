import { type ReactNode, useRef, useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { FaceCluster } from "#src/stores/photos/people.ts";
import { getFaceCropImageStyle, isFaceBBox } from "#src/utils/photos/face-crop.ts";

/** One with a face to zoom into has to be sharper. */
const [WHOLE, CLOSE] = [400, 1440];

type FaceCropImageProps = {
  client: LocalServerClient;
  cluster: Pick<FaceCluster, "cover_file_path" | "cover_bbox">;
  /** The side of the square that it fills, in pixels. */
  size: number;
  fallback: ReactNode;
};

/** Somebody's face, cut out of a photo. */
export function FaceCropImage({ client, cluster, size, fallback }: FaceCropImageProps) {
  const { cover_file_path: path, cover_bbox: box } = cluster;
  const face = isFaceBBox(box) ? box : undefined;
  const address = path ? client.getThumbnailUrl(path, face ? CLOSE : WHOLE) : "";
  const frame = useRef<HTMLSpanElement>(null);
  const [loaded, setLoaded] = useState({ path, isBroken: false, width: 0, height: 0 });
  const own = loaded.path === path ? loaded : undefined;
  const container = { width: size, height: size };
  const style = face && own?.width ? getFaceCropImageStyle(face, own, container) : undefined;
  const isWaiting = face !== undefined && !style;
  if (!address || own?.isBroken) return <span className="grid size-full place-items-center">{fallback}</span>;
  return (
    <span ref={frame} className="relative block size-full overflow-hidden">
      {isWaiting && <span className="absolute inset-0 grid place-items-center">{fallback}</span>}
      <span className={`absolute ${style ? "" : "inset-0"} ${isWaiting ? "opacity-0" : ""}`} style={style}>
        <DevicePicture
          client={client}
          src={address}
          loading="lazy"
          className="size-full max-w-none object-cover"
          onLoad={() => {
            const { naturalWidth: width = 0, naturalHeight: height = 0 } = frame.current?.querySelector("img") ?? {};
            setLoaded({ path, isBroken: false, width, height });
          }}
          onError={() => setLoaded({ path, isBroken: true, width: 0, height: 0 })}
        />
      </span>
    </span>
  );
}
