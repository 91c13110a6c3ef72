import { PawPrint, UserRound } from "lucide-react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type FaceCluster, type FaceType, photoCountOf } from "#src/stores/photos/people.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { FaceCropImage } from "../tiles/face-crop-image.tsx";
import { personName } from "./person-name.ts";

type FaceProps = { client: LocalServerClient; cluster: FaceCluster; type: FaceType; size: number };

/** Somebody's face, or a sign for one. */
export function Face({ client, cluster, type, size }: FaceProps) {
  const Icon = type === "pet" ? PawPrint : UserRound;
  const icon = <Icon aria-hidden strokeWidth={1.25} style={{ width: size * 0.4, height: size * 0.4 }} />;
  return <FaceCropImage client={client} cluster={cluster} size={size} fallback={icon} />;
}

type PhotoClusterCardProps = Omit<FaceProps, "size"> & { onClick: () => void };

/** Somebody with a round face, a name and the number of their pictures. */
export function PhotoClusterCard({ client, cluster, type, onClick }: PhotoClusterCardProps) {
  const isNamed = cluster.name.trim() !== "";
  return (
    <button
      type="button"
      data-tooltip-disabled="true"
      className="group w-25 cursor-pointer rounded-card text-center text-caption text-tertiary tabular-nums"
      onClick={onClick}
    >
      <span className="mb-2 block size-25 overflow-hidden rounded-full bg-fill text-rest transition-opacity group-hover:opacity-90">
        <Face client={client} cluster={cluster} type={type} size={100} />
      </span>
      <span dir="auto" className={`block truncate text-small font-medium ${isNamed ? "text-primary" : "text-accent"}`}>
        {personName(cluster)}
      </span>
      {counted(photoCountOf(cluster)).amount}
    </button>
  );
}
