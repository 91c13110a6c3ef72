import type { ReactNode } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { FindInput } from "../find/use-preview-find.ts";

/** A file of a device, as every view of a kind gets it. A view belongs to one file; another file gets a new one. */
export type KindInputs = {
  client: LocalServerClient;
  path: string;
  filename: string;
  size?: number | undefined;
  /** The device's number for what the file is. */
  fileType?: number | undefined;
  /** The device's own name for the file, whatever its path is. */
  uniKey?: string | undefined;
  /** Stands above a text, and scrolls with it. */
  documentHeader?: ReactNode;
  /** A picture stays until the next one is there. */
  preservePreviousImage?: boolean | undefined;
  /** False while the preview is out of sight: nothing plays there. */
  isActive?: boolean | undefined;
  /** How far down the reader was, in pixels. */
  initialReadingPosition?: number | undefined;
  onReadingPositionChange?: ((position: number) => void) | undefined;
  /** Given while the file is searched. */
  find?: FindInput | undefined;
  /** The page to begin with, from 1, and the version of the file that it was counted in. */
  startPage?: number | undefined;
  sourceVersion?: string | undefined;
  /** Nothing in it may run, whatever it is. */
  isStill?: boolean | undefined;
  /** Reads the device's text of this file once more. */
  onParsedSourceChanged?: (() => void) | undefined;
};
