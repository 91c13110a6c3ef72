import { Play } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { useDevicePlayer } from "#src/hooks/use-device-player.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useDeviceThumbnail } from "../media/use-device-thumbnail.ts";

const THUMBNAIL = 640;

type ProducedMediaFileCardProps = {
  client: LocalServerClient;
  path: string;
  name: string;
  changedAt: number;
  isVideo: boolean;
  onPreview: (() => void) | undefined;
};

/** The picture or film itself. A film plays where it stands; what can't be shown leaves the file's row alone. */
export function ProducedMediaFileCard(props: ProducedMediaFileCardProps) {
  const { client, path, name, changedAt, isVideo, onPreview } = props;
  const { t } = useTranslation("chat");
  const thumbnail = useDeviceThumbnail(client, path, THUMBNAIL, changedAt);
  const [isPlaying, setPlaying] = useState(false);
  const [broken, setBroken] = useState<"picture" | "film">();
  const [tried, setTried] = useState(thumbnail);
  // What can't be had over one way to the device may well come over another.
  if (tried !== thumbnail) {
    setTried(thumbnail);
    setBroken(undefined);
  }
  const film = useDevicePlayer(client, isPlaying ? path : undefined, ({ currentTime }) => {
    setPlaying(false);
    // What has played before can be played again once the device is back.
    if (currentTime > 0) return;
    // The preview has the device's stream of what browsers can't play.
    if (onPreview) onPreview();
    else setBroken("film");
  });
  const player = useRef<HTMLVideoElement>(null);

  useEffect(() => {
    if (!film.src) return;
    // What can't be played the player tells by an error, and it may go on under another address.
    player.current?.play().catch(() => {});
  }, [film.src]);

  if (broken === (isVideo ? "film" : "picture")) return null;
  const box = "block aspect-video w-full border-b border-line bg-code object-contain";
  if (isPlaying && film.src) {
    return (
      // The film comes from an agent, which gives no subtitles.
      // oxlint-disable-next-line jsx-a11y/media-has-caption
      <video ref={player} {...film} poster={thumbnail} controls className={box} />
    );
  }
  return (
    <button
      type="button"
      aria-label={isVideo ? t("producedFiles.play", { name }) : name}
      disabled={!isVideo && !onPreview}
      onClick={isVideo ? () => setPlaying(true) : onPreview}
      className="relative block w-full cursor-pointer disabled:cursor-default"
    >
      {thumbnail && !broken ? (
        <DevicePicture src={thumbnail} fit="contain" className={box} onError={() => setBroken("picture")} />
      ) : (
        <span className={box} />
      )}
      {isVideo && (
        <span className="absolute inset-0 m-auto grid size-12 place-items-center rounded-full bg-elevated text-primary shadow-float">
          <Play size={18} strokeWidth={1.75} className="translate-x-px fill-current" />
        </span>
      )}
    </button>
  );
}
