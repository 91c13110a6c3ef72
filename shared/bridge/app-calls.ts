import {
  count,
  filledText,
  flag,
  matching,
  nullable,
  oneOf,
  optional,
  record,
  text,
  time,
  type ReadBy,
} from "../readers.ts";
import { group, mainWindow, oneWay, request, subscription, type WindowRole } from "./kinds.ts";

const appWindows: readonly WindowRole[] = [...mainWindow, "app"];

const gatewayStatus = record({ port: nullable(count), hasTarget: flag, deviceLabel: nullable(text(63)) });
export type AppGatewayStatus = ReadBy<typeof gatewayStatus>;
const denied: AppGatewayStatus = { port: null, hasTarget: false, deviceLabel: null };

/** The device whose apps this computer's browsers may open. */
export const appGatewayCalls = group("appGateway", {
  setTarget: request({
    accepts: nullable(record({ baseUrl: text(2048), deviceSn: text(128) })),
    answers: gatewayStatus,
    refused: denied,
    from: mainWindow,
  }),
  getStatus: request({ answers: gatewayStatus, refused: denied, from: mainWindow }),
  /** Answers whether the system has taken the app's address. */
  openInBrowser: request({ accepts: text(64), answers: flag, refused: false, from: mainWindow }),
});

/** Names the frame that will load an app. */
export const FRAME_NAME = /^morvane-app-[0-9a-f]{32}$/;
const openRequest = record({
  appName: text(64),
  deviceSn: text(128),
  baseUrl: text(2048),
  /** Absent for a device that shows its apps without a ticket. */
  openPath: optional(text(2048)),
  frameName: matching(FRAME_NAME),
  /** Tells it from a deleted one of the same name. */
  madeAt: optional(time),
});
export type AppOpenRequest = ReadBy<typeof openRequest>;

export const appAccessCalls = group("appClientAccess", {
  /** Answers the address that the frame is to load. It opens the app once. */
  open: request({ accepts: openRequest, answers: filledText(2048), from: appWindows }),
  release: oneWay({ accepts: text(64), from: appWindows }),
});

export const LONGEST_QUESTION = 10_000;
/** What a browser's own dialog would show. */
export const appQuestion = record({
  kind: oneOf("alert", "confirm", "prompt"),
  text: text(LONGEST_QUESTION),
  value: text(LONGEST_QUESTION),
});
export type AppQuestion = ReadBy<typeof appQuestion>;

/** What pages can't do themselves in the frames of apps. Each app is named by an address of its frame. */
export const generatedAppCalls = group("generatedApps", {
  /** A JPEG as a data address; null when the app isn't in view. */
  capturePreview: request({ accepts: text(4096), answers: text(140_000), refused: null, from: appWindows }),
  setMediaSuspended: oneWay({ accepts: [text(4096), flag], from: appWindows }),
  /** The app's page tells its frame's owner at what the user points next. */
  setPicking: oneWay({ accepts: [text(4096), flag], from: appWindows }),
  /** An app asks its user, and waits. Null: not any more. */
  onQuestion: subscription({
    gives: record({ src: text(4096), id: text(64), question: nullable(appQuestion) }),
    to: appWindows,
  }),
  /** Null: the user has cancelled. */
  answerQuestion: oneWay({ accepts: [text(64), nullable(text(LONGEST_QUESTION))], from: appWindows }),
  onFrameLost: subscription({
    gives: record({ src: text(4096), reason: oneOf("crashed", "hangs", "answers-again") }),
    to: appWindows,
  }),
});
