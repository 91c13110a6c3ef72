import { useEffect, useEffectEvent, useRef } from "react";
import { ownLife } from "#src/utils/session/index.ts";
import { smallPicture } from "./small-picture.ts";

type LocalPictureProps = { file: File; className: string; onBroken: () => void };

/** A picture of this computer, before the device has it. */
export function LocalPicture({ file, className, onBroken }: LocalPictureProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const draw = useEffectEvent((picture: ImageBitmap | undefined) => {
    if (!picture) onBroken();
    else if (canvas.current) {
      Object.assign(canvas.current, { width: picture.width, height: picture.height });
      canvas.current.getContext("bitmaprenderer")?.transferFromImageBitmap(picture);
    }
  });
  useEffect(() => {
    const { take, end } = ownLife();
    void smallPicture(file).then((picture) => take(picture, draw));
    return end;
  }, [file]);
  return <canvas ref={canvas} className={className} />;
}
