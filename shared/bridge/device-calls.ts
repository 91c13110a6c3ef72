import { desktopRoute, port } from "../device-route.ts";
import { canonicalSn } from "../device-serial.ts";
import { localHttpResult } from "../local-http.ts";
import {
  anything,
  count,
  filledText,
  finite,
  flag,
  list,
  nullable,
  oneOf,
  optional,
  or,
  record,
  text,
  type ReadBy,
  type Reader,
} from "../readers.ts";
import { chatWindows, deviceWindows as from, fixed, group, mainWindow, request, subscription } from "./kinds.ts";

const serial: Reader<string> = (value) => canonicalSn(value);
const peerId = filledText(512);

/** What a page may say about one HTTP request, wherever it goes. */
export type LocalRequestFields = {
  method?: string | undefined;
  headers?: Record<string, string> | undefined;
  timeoutMs?: number | undefined;
  maxBytes?: number | undefined;
  body?: string | undefined;
  bodyBase64?: string | undefined;
  /** A body of any length, which flows while it is sent. */
  bodyBlob?: Blob | undefined;
  /** "base64" asks for the body's bytes; else it is answered as text. */
  responseType?: "base64" | undefined;
  /** With "base64": cut the body at `maxBytes` instead of failing. */
  truncate?: boolean | undefined;
};

export type DeviceRequest = LocalRequestFields & {
  sn: string;
  /** A new UUID for each request; the page cancels it by this. */
  requestId: string;
  path: string;
  service?: "firmware" | undefined;
  disableFailover?: boolean | undefined;
};

export type LocalFetchRequest = LocalRequestFields & { url: string };

/** The host reads these records as a whole and says what is wrong with one; a reader here could only drop it. */
const readByTheHost =
  <T>(): Reader<T> =>
  (value) =>
    value as T | undefined;

const boundDevice = record({
  sn: serial,
  /** "cloud" for a device that itself runs in the cloud. */
  shape: oneOf("cloud", "device"),
  addresses: list(record({ host: filledText(253), port }), 8),
  peerId: or(peerId, null),
  /** With which the device proves who it is, as the cloud has it. */
  identityKey: optional(filledText(128)),
});
export type BoundDevice = ReadBy<typeof boundDevice>;

/**
 * Devices by serial number. Pages say which ones there are and which they use; the host finds the ways to them, keeps
 * the best one and sends every request over it. `epoch` and `revision` count within one page, so that late news of an
 * older list is dropped.
 */
export const deviceCalls = group("deviceConnections", {
  mediaKey: fixed({ value: (page) => page.mediaKey, to: from }),
  syncBindings: request({ accepts: [count, count, list(boundDevice, 1000)], from: chatWindows }),
  /** A peer id that was learnt after the list had been sent. */
  setPeerId: request({ accepts: [count, count, serial, peerId], from: mainWindow }),
  /** The devices that the page uses or switches to; they are watched while the page can be seen. */
  select: request({ accepts: list(serial, 16), from }),
  /** Whether somebody is at the page. The ways to its devices are looked after more rarely while it is left alone. */
  attend: request({ accepts: flag, from: chatWindows }),
  /** Finds a way until the deadline (milliseconds since 1970). Null when there is none. */
  prepare: request({
    accepts: [serial, finite, optional(flag)],
    answers: record({
      route: nullable(desktopRoute),
      /** The local network was tried in vain. Only said when it was asked for. */
      attemptedLan: flag,
    }),
    from,
  }),
  currentRoute: request({ accepts: serial, answers: nullable(desktopRoute), from }),
  /** For what a page opens itself and can't open twice: the best way over which the device answers right now. */
  answeringRoute: request({ accepts: serial, answers: nullable(desktopRoute), inOrder: false, from }),
  /** An address that the device itself named. */
  reportLanAddress: request({ accepts: [serial, text(64), port], from: mainWindow }),
  request: request({
    accepts: readByTheHost<DeviceRequest>(),
    answers: localHttpResult,
    inOrder: false,
    from,
  }),
  /** How much of a request's blob has left for the device. */
  onBodySent: subscription({ gives: record({ requestId: text(64), bytes: count }), to: from }),
  cancelRequest: request({ accepts: [serial, text(64)], from }),
  /** The way that is used from now on, or null when none is left. */
  onRouteChanged: subscription({ gives: record({ sn: serial, route: nullable(desktopRoute) }), to: from }),
});

export const downloadCalls = group("", {
  /** Saves a file where the user wants it. `device` says again which device and file the address names. */
  downloadFile: request({
    accepts: record({ url: text(65_536), filename: text(1024), device: optional(anything) }),
    answers: record({ ok: flag, canceled: flag, error: optional(text()) }),
    from,
  }),
});

export const lanDiscoveryCalls = group("lanDiscovery", {
  /** Devices that answer on the local network within this many milliseconds. */
  discover: request({
    accepts: optional(finite),
    answers: list(record({ deviceSn: serial, host: text(64), port }), 64),
    refused: [],
    from: mainWindow,
  }),
});

const libraryAnswer = record({
  /** 0 for success, else a negative code of the host or the library's own. */
  code: finite,
  error: optional(text(4096)),
});

/** The tunnel library. What a page opens here ends with the page. */
export const tunnelLibraryCalls = group("peertun", {
  /** Empty without a library. */
  getVersion: request({ answers: text(256), from: chatWindows }),
  /** A library that runs already keeps its configuration. */
  start: request({
    accepts: record({ nodeId: or(text(256), ""), server: optional(text(512)), relay: optional(text(512)) }),
    answers: libraryAnswer,
    from: mainWindow,
  }),
  /** Whether the library is signed in to its server. */
  getLoginStatus: request({ answers: flag, from: chatWindows }),
  isStarted: request({ answers: flag, from: chatWindows }),
  /** Leads from a port of this computer to a port of the device that goes by this peer id. */
  addTunnel: request({
    accepts: record({ peerId, remotePort: port, remoteHost: optional(text(64)) }),
    answers: record({ code: finite, error: optional(text(4096)), localPort: optional(port) }),
    from: chatWindows,
  }),
  removeTunnel: request({ accepts: port, answers: libraryAnswer, from: chatWindows }),
  getPeerInfo: request({ accepts: peerId, answers: record({ online: flag }), from: chatWindows }),
});

export const localFetchCalls = group("peertun", {
  /** One request to an address on the local network or at a tunnel's end. */
  localFetch: request({
    accepts: readByTheHost<LocalFetchRequest>(),
    answers: localHttpResult,
    inOrder: false,
    from,
  }),
});
