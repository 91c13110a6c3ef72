import { useEffect, useRef, useState } from "react";

type PhotoMediaMotionProps = {
  source: string;
  /** A picture that moves by itself. */
  gif: boolean;
  /** Milliseconds. */
  onDuration?: ((ms: number) => void) | undefined;
};

const LAYER = "pointer-events-none absolute inset-0 size-full object-cover";

/** Plays over the still cover, without a sound. What can't be played leaves the cover as it is. */
export function PhotoMediaMotion({ source, gif, onDuration }: PhotoMediaMotionProps) {
  const player = useRef<HTMLVideoElement>(null);
  const [failed, setFailed] = useState<string>();
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    const video = player.current;
    if (!video) return;
    let isOver = false;
    if (video.src !== source) video.src = source;
    video.muted = true;
    video.play().catch(() => !isOver && setFailed(source));
    return () => {
      isOver = true;
      video.pause();
      // Only an empty player lets go of its stream.
      video.removeAttribute("src");
      video.load();
    };
  }, [source]);
  if (failed === source) return null;
  if (gif) return <img alt="" aria-hidden src={source} className={LAYER} onError={() => setFailed(source)} />;
  return (
    <video
      ref={player}
      muted
      loop
      playsInline
      disablePictureInPicture
      preload="metadata"
      aria-hidden
      className={`${LAYER} ${shown === source ? "" : "opacity-0"}`}
      onLoadedData={() => setShown(source)}
      onError={(event) => event.currentTarget.getAttribute("src") && setFailed(source)}
      onLoadedMetadata={({ currentTarget: { duration } }) => Number.isFinite(duration) && onDuration?.(duration * 1000)}
    />
  );
}
