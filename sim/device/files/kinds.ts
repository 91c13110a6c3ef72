/** Kind numbers as they travel; what no list names is 10. */
const KINDS = Object.entries({
  1: "png jpg jpeg gif webp bmp svg heic heif avif tif tiff",
  2: "mp4 mov webm mkv avi m4v 3gp",
  3: "mp3 wav m4a flac aac ogg opus",
  4: "pdf doc docx txt rtf odt md csv xls xlsx ppt pptx json xml yaml yml html css ts tsx js py rs go java c h sh sql log",
  5: "zip 7z tar gz bz2 rar",
}).flatMap(([kind, extensions]) => extensions.split(" ").map((extension) => [extension, Number(kind)] as const));
const KIND_OF = new Map(KINDS);
/** The device has looked inside: a recording is only sound, though a film could have its ending. */
const RECORDING = /\/Records\/[^/]+\.webm$/;
export const kindOf = (name: string): number =>
  RECORDING.test(name) ? 3 : (KIND_OF.get(/\.([^./]+)$/.exec(name)?.[1]?.toLowerCase() ?? "") ?? 10);

/** The same in the words of chats and lists. */
export const categoryOf = (name: string): string =>
  ["", "image", "video", "audio", "document"][kindOf(name)] || "other";
