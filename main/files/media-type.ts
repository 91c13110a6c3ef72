const BRANDS: [type: string, brands: string[]][] = [
  ["image/heic", ["heic", "heix", "hevc", "hevx", "heim", "heis"]],
  ["image/heif", ["heif", "mif1", "msf1"]],
  ["video/quicktime", ["qt  "]],
  ["video/x-m4v", ["M4V ", "M4VH", "M4VP"]],
  ["video/mp4", ["isom", "iso2", "mp41", "mp42", "avc1", "dash", "iso5", "iso6"]],
];

/** Tells the kind of an image or video from the first bytes of its file (64 are plenty); null when it is none. */
export function sniffMediaMimeFromBytes(bytes: Uint8Array): string | null {
  const head = latin1(bytes, 0, 16);
  if (head.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (head.startsWith("\x89PNG\r\n\x1a\n")) return "image/png";
  if (head.startsWith("GIF87a") || head.startsWith("GIF89a")) return "image/gif";
  if (head.startsWith("RIFF") && head.startsWith("WEBP", 8)) return "image/webp";
  if (head.startsWith("\x1a\x45\xdf\xa3")) return "video/webm";
  const brands = fileTypeBrands(bytes);
  return BRANDS.find(([, known]) => known.some((brand) => brands.includes(brand)))?.[0] ?? null;
}

/** Major and compatible brands of an ISO base media file, whose first box names them. */
function fileTypeBrands(bytes: Uint8Array): string[] {
  if (latin1(bytes, 4, 8) !== "ftyp") return [];
  const size = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
  const end = Math.min(size, bytes.length, 4096);
  const brands = [latin1(bytes, 8, 12)];
  // Bytes 12 to 15 are the version of the major brand.
  for (let at = 16; at + 4 <= end; at += 4) brands.push(latin1(bytes, at, at + 4));
  return brands;
}

const latin1 = (bytes: Uint8Array, start: number, end: number) => String.fromCharCode(...bytes.subarray(start, end));
