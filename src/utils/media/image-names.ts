const MIME_OF: Readonly<Record<string, string>> = {
  svg: "image/svg+xml",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  gif: "image/gif",
  webp: "image/webp",
  heic: "image/heic",
};

export function guessMimeFromName(name = ""): string | undefined {
  const dot = name.lastIndexOf(".");
  const extension = name.slice(dot + 1).toLowerCase();
  return dot < 0 || !Object.hasOwn(MIME_OF, extension) ? undefined : MIME_OF[extension];
}

/** Drawings have no thumbnails; they are small enough to be shown as they are. */
export const isSvg = (type: string | undefined, name: string): boolean =>
  type === "image/svg+xml" || guessMimeFromName(name) === "image/svg+xml";
