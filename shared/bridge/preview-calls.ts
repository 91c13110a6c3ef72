import { cut } from "../cut.ts";
import { canonicalSn } from "../device-serial.ts";
import { routeKind } from "../device-route.ts";
import { type MediaItem, mediaItem } from "../media-item.ts";
import {
  constant,
  count,
  either,
  filledText,
  finite,
  flag,
  list,
  mapped,
  matching,
  optional,
  or,
  type ReadBy,
  type Reader,
  record,
  sound,
  text,
  time,
} from "../readers.ts";
import { fixed, group, mainWindow, oneWay, request, subscription, viewerWindows } from "./kinds.ts";

const LONGEST_TITLE = 200;
const title = mapped(text(), (value) => cut(value.trim(), LONGEST_TITLE).toWellFormed() || undefined);

/** The device, and the way to it that the opening window has. */
const device = {
  baseUrl: filledText(8192),
  deviceSn: canonicalSn,
  localAccessToken: optional(filledText()),
};

const shownFile = record({
  path: filledText(8192),
  filename: text(1024),
  size: or(finite, 0),
  fileType: optional(finite),
});

/** Files and media of any list can be shown: the viewer needs no more of them than that. */
export type ShownMedium = Pick<MediaItem, "path" | "filename" | "file_type" | "size"> & Partial<MediaItem>;
const shownMedium: Reader<ShownMedium> = mediaItem;

const fileWindow = record({ mode: constant("file"), ...device, file: shownFile });
const mediaWindow = record({
  mode: constant("media"),
  ...device,
  items: list(shownMedium),
  initialIndex: count,
  canDelete: optional(flag),
  /** The list that opened the window. */
  sourceId: optional(text(128)),
  hasMore: optional(flag),
  allowAddToAlbum: optional(flag),
});
export const parseAppWindowPayload = mapped(
  sound(
    record({
      mode: constant("app"),
      ...device,
      appName: matching(/^[a-z][a-z0-9-]{2,31}$/),
      madeAt: optional(time),
      title: optional(title),
    }),
    { localAccessToken: text() },
  ),
  (app) => ({ ...app, title: app.title ?? app.appName }),
);
export const parsePhotosWindowPayload = mapped(
  sound(record({ mode: constant("photos"), ...device, title: optional(title), connectionMode: optional(routeKind) }), {
    localAccessToken: text(),
    connectionMode: routeKind,
  }),
  (photos) => ({ ...photos, title: photos.title ?? "Photos" }),
);

/** What a viewer's page needs to show a file, a run of media, an app or the photos of a device. */
const viewerPayload = either(either(fileWindow, mediaWindow), either(parseAppWindowPayload, parsePhotosWindowPayload));
export type ViewerPayload = ReadBy<typeof viewerPayload>;

/** Windows that show something of a device beside the workspace. */
export const previewCalls = group("previewWindow", {
  supportsFilePreview: fixed({ value: () => true, to: [...mainWindow, "photos"] }),
  /** The one window for files and media shows this from now on. */
  open: request({ accepts: either(fileWindow, mediaWindow), from: [...mainWindow, "photos"] }),
  /** Each app has one window, and so have the photos of each device. One that stands comes to the front. */
  openApp: request({ accepts: parseAppWindowPayload, answers: flag, refused: false, from: mainWindow }),
  openPhotos: request({ accepts: parsePhotosWindowPayload, answers: flag, refused: false, from: mainWindow }),
  closeAll: oneWay({ from: mainWindow }),

  /** What this window was opened for. The same again after a reload. */
  takePayload: request({ answers: viewerPayload, refused: null, from: viewerWindows }),
  /** Its first screen stands, and the window can be seen. */
  reportDrawn: oneWay({ from: viewerWindows }),
  closeSelf: oneWay({ from: viewerWindows }),
  minimizeSelf: request({ answers: flag, refused: false, from: viewerWindows }),
  /** Answers whether the window is maximised now. */
  toggleMaximizeSelf: request({ answers: flag, refused: false, from: viewerWindows }),
  isSelfMaximized: request({ answers: flag, refused: false, from: viewerWindows }),
  onSelfMaximizedChanged: subscription({ gives: flag, to: viewerWindows }),
});
