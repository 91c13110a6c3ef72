import { type ReactNode, type SyntheticEvent, useEffect, useEffectEvent, useState } from "react";
import { toBase64 } from "#shared/base64.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isSvg } from "#src/utils/media/image-names.ts";
import { quoted } from "./safe-page.ts";
import { useLastingAddress } from "./use-lasting-address.ts";

type Fit = "contain" | "cover";

/**
 * Drawings stand on white, as most have black lines and no ground of their own. The name is all that shows of one that
 * the browser can't read.
 */
const pageOf = (picture: string, fit: Fit, name: string) =>
  `<!doctype html><style>html,body{height:100%;margin:0}body{display:grid;place-items:center;color:GrayText;font:14px system-ui}img{background:Canvas;${
    fit === "cover" ? "width:100%;height:100%" : "max-width:100%;max-height:100%;min-height:0;border-radius:8px"
  };object-fit:${fit}}</style><img alt="${quoted(name)}" src="${picture}">`;

const dataAddress = (bytes: Uint8Array, type: string) => `data:${type.replaceAll('"', "")};base64,${toBase64(bytes)}`;

type DrawingFrameProps = {
  svg: Uint8Array;
  type?: string;
  fit?: Fit | undefined;
  title?: string;
  className?: string | undefined;
  /** Hundreds of frames at once would take many seconds. */
  loading?: "lazy" | undefined;
};

/**
 * A picture that says how it is drawn. A few lines of it can ask for years of work, in which the browser hears nobody; in
 * a frame of its own it holds up only itself.
 */
export function DrawingFrame({
  svg,
  type = "image/svg+xml",
  fit = "contain",
  title,
  className = "",
  loading,
}: DrawingFrameProps) {
  return (
    <iframe
      title={title}
      aria-hidden={title === undefined}
      srcDoc={pageOf(dataAddress(svg, type), fit, title ?? "")}
      sandbox=""
      loading={loading}
      // Keys and clicks belong to what stands around the picture.
      tabIndex={-1}
      width="100%"
      height="100%"
      // Under a dark page the browser would put white behind a light one.
      className={`pointer-events-none border-0 scheme-light ${className}`}
    />
  );
}

/** The device's file to which the address belongs. One that holds the picture itself may be long. */
const pathIn = (address: string): string =>
  (!address.startsWith("data:") && URL.parse(address, "http://device.invalid")?.searchParams.get("path")) || "";

export const isDrawing = (address: string): boolean => isSvg(undefined, pathIn(address));

const MAY_BE_CLEAR = /\.(?:png|gif|webp|avif|ico)$/i;

/**
 * Other pictures can be black lines without a ground, too, such as signatures and plans. They are put on white as soon as
 * they are there; before that they would be white holes in a dark page.
 */
export function putOnWhite({ currentTarget: image }: SyntheticEvent<HTMLImageElement>): void {
  // To say how large it is drawn, the browser has to lay out the whole page: only where it matters.
  const isFilled = () =>
    getComputedStyle(image).objectFit === "cover" ||
    Math.abs((image.naturalWidth * image.clientHeight) / (image.naturalHeight * image.clientWidth) - 1) < 0.02;
  image.toggleAttribute("data-on-white", MAY_BE_CLEAR.test(pathIn(image.src)) && isFilled());
}

type DevicePictureProps = {
  src: string;
  /** Whose picture it is. Only a window that is connected to no device has to say so. */
  client?: LocalServerClient;
  fit?: Fit;
  className?: string;
  loading?: "lazy";
  onLoad?: () => void;
  onError: () => void;
};

/** A picture of a device, whoever made it. Its surroundings name it. */
export function DevicePicture({ fit = "cover", src, client, onError, ...looks }: DevicePictureProps) {
  const { address, failed } = useLastingAddress(src, onError, client);
  const picture = { ...looks, src: address, onError: failed };
  if (isDrawing(address)) return <Drawing fit={fit} {...picture} />;
  const show = (event: SyntheticEvent<HTMLImageElement>) => {
    putOnWhite(event);
    looks.onLoad?.();
  };
  return <img alt="" decoding="async" {...picture} onLoad={show} />;
}

type PictureOrProps = Omit<DevicePictureProps, "src" | "onError"> & { src: string | undefined; instead: ReactNode };

/** A picture of a device, or what stands in its place while there is none. Another address is tried anew. */
export function PictureOr({ src, instead, ...picture }: PictureOrProps) {
  const [broken, setBroken] = useState<string>();
  if (!src || src === broken) return instead;
  return <DevicePicture {...picture} src={src} onError={() => setBroken(src)} />;
}

function Drawing({ src, onLoad, onError, ...looks }: Omit<DevicePictureProps, "client">) {
  const [drawing, setDrawing] = useState<{ svg: Uint8Array; type: string }>();
  const tell = useEffectEvent((isThere: boolean) => (isThere ? onLoad?.() : onError()));
  useEffect(() => {
    const gone = new AbortController();
    const load = async () => {
      const answer = await fetch(src, { signal: gone.signal, cache: "no-cache" });
      const type = answer.headers.get("content-type") ?? "";
      if (!answer.ok || !type.startsWith("image/")) throw new Error(`no picture: ${answer.status} ${type}`);
      setDrawing({ svg: new Uint8Array(await answer.arrayBuffer()), type });
    };
    load().then(
      () => tell(true),
      () => !gone.signal.aborted && tell(false),
    );
    return () => gone.abort();
  }, [src]);
  return drawing ? <DrawingFrame {...drawing} {...looks} /> : null;
}
