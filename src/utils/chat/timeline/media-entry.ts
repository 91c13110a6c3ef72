import { count, finite, mapped, oneOf, optional, or, record, text, type ReadBy } from "#shared/readers.ts";

const TEXT_CAP = 4096;
const filled = mapped(text(TEXT_CAP), (value) => value || undefined);
const pixels = mapped(count, (value) => value || undefined);
/** As it reads: without characters that turn the direction, by which a program passes for a picture. */
const fileName = mapped(filled, (name) => name.replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu, ""));
const seconds = mapped(finite, (value) => (value >= 0 ? value : undefined));

const entry = record({
  ref_id: filled,
  name: fileName,
  path: filled,
  session_id: text(TEXT_CAP),
  preview_path: text(TEXT_CAP),
  size: count,
  mtime: count,
  type: or(oneOf("image", "video", "audio", "document"), "other"),
  thumb_key: optional(filled),
  width: optional(pixels),
  height: optional(pixels),
  video_interval: optional(
    mapped(record({ start: seconds, end: seconds }), (interval) =>
      interval.start <= interval.end ? interval : undefined,
    ),
  ),
  role: optional(oneOf("deliverable", "working")),
});
export type MediaEntry = ReadBy<typeof entry>;

/** One file of a media card. A width without its height says nothing and goes. */
export const mediaEntry = mapped(entry, (read): MediaEntry => {
  if ((read.width === undefined) === (read.height === undefined)) return read;
  const { width: _width, height: _height, ...others } = read;
  return others;
});
