import { filledText, finite, flag, list, mapped, optional, or, type ReadBy, record, text } from "./readers.ts";

const seconds = or(finite, 0);
const box = mapped(list(finite, 4), ([x1, y1, x2, y2]) =>
  x1 === undefined || y1 === undefined || x2 === undefined || y2 === undefined
    ? undefined
    : ([x1, y1, x2, y2] as const),
);

/** A picture or film of a device, whatever list it comes from. Chats list sounds the same way. */
export const mediaItem = record({
  /** Absolute; it tells items apart. */
  path: filledText(8192),
  uni_key: optional(filledText(512)),
  filename: text(1024),
  file_type: finite,
  /** 0 where the list doesn't tell it. */
  size: or(finite, 0),
  created_at: seconds,
  updated_at: seconds,
  /** When it was taken; 0 when nobody knows. */
  taken_at: seconds,
  thumbnail_url: optional(filledText(8192)),
  /** Whether the device may be asked for a small copy. */
  thumbnail_ready: or(flag, true),
  extensions: optional(
    record({
      width: optional(finite),
      height: optional(finite),
      /** Milliseconds. */
      duration: optional(finite),
      is_favorites: optional(flag),
    }),
  ),
  /** "agent" for what an agent has made. */
  source: or(text(64), "user"),
  /** Where faces are: left, top, right and bottom, as parts of width and height. */
  personBoxes: optional(list(box, 100)),
});
export type MediaItem = ReadBy<typeof mediaItem>;
