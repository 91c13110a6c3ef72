import { useEffect, useEffectEvent, useRef } from "react";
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
    let isShown = true;
    void smallPicture(file).then((picture) => isShown && draw(picture));
    return () => {
      isShown = false;
    };
  }, [file]);
  return <canvas ref={canvas} className={className} />;
}
