// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */
import startHeif from "libheif-js/libheif-wasm/libheif-bundle.mjs";

type Asked = { photo: Blob; quality: number };

async function decode({ photo, quality }: Asked): Promise<Blob> {
  const heif = startHeif();
  const [image] = new heif.HeifDecoder().decode(new Uint8Array(await photo.arrayBuffer()));
  if (!image) throw new Error("no picture");
  const picture = new ImageData(image.get_width(), image.get_height());
  await new Promise<void>((resolve, reject) =>
    image.display(picture, (result) => (result ? resolve() : reject(new Error("damaged")))),
  );
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext("2d")?.putImageData(picture, 0, 0);
  return canvas.convertToBlob({ type: "image/jpeg", quality });
}

self.addEventListener("message", ({ data }: MessageEvent<Asked>) => {
  decode(data).then(
    (jpeg) => self.postMessage(jpeg),
    () => self.postMessage(undefined),
  );
});
