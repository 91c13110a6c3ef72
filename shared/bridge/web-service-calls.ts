import { localHttpFailure } from "../local-http.ts";
import {
  anything,
  constant,
  count,
  dictionary,
  either,
  flag,
  optional,
  type Reader,
  type ReadBy,
  record,
  text,
} from "../readers.ts";
import { group, mainWindow, type PageFile, request, reshaped } from "./kinds.ts";

const LONGEST_TEXT = 96 * 1024 * 1024;

const head = {
  status: count,
  headers: dictionary(text(65_536), 256),
  /** The device refused the token before anything ran, so the same request may be sent again. */
  authRejectedBeforeExecution: flag,
};
const response = record({
  kind: constant("response"),
  ...head,
  body: text(LONGEST_TEXT),
  /** In place of `body` when "base64" was asked for. */
  bodyBase64: optional(text(LONGEST_TEXT)),
});
/** The web service doesn't take the request, and nothing of it has run: it may go the usual way. */
const unavailable = record({
  kind: constant("unavailable"),
  /** The device is known to have none, so nobody needs to ask again so soon. */
  quietMs: optional(count),
});
const failure = record({ kind: constant("failure"), failure: localHttpFailure });
const stream = record({ kind: constant("stream"), ...head, streamId: text(64) });

export type WebServiceResponse = ReadBy<typeof response>;
const answer = either(response, either(unavailable, failure));
export type WebServiceReply = ReadBy<typeof answer>;
const streamAnswer = either(stream, either(unavailable, failure));
export type WebServiceStreamReply = ReadBy<typeof streamAnswer>;
const piece = either(
  record({ kind: constant("chunk"), chunkBase64: text(1024 * 1024) }),
  either(record({ kind: constant("end") }), record({ kind: constant("error"), message: text(4096) })),
);
export type StreamPiece = ReadBy<typeof piece>;

/** One request for a device's web service. The host reads it whole. */
export type WebServiceRequestRecord = {
  /** By this the page cancels it. */
  operationId: string;
  deviceSn: string;
  path: string;
  method?: string;
  headers?: Record<string, string>;
  requiredContract?: string;
  body?: string;
  timeoutMs?: number;
  maxBytes?: number;
  disableFailover?: boolean;
  responseType?: "text" | "base64";
};
/** `baseUrl` leads to the device. */
export type AppPackageRequest = WebServiceRequestRecord & { baseUrl: string };

const operation: Reader<WebServiceRequestRecord> = (value) => value as WebServiceRequestRecord | undefined;
const from = mainWindow;

/** Requests to the web service that newer devices publish behind their gateway, on ways that the host has checked. */
export const webServiceCalls = group("webService", {
  request: request({ accepts: operation, answers: answer, inOrder: false, from }),
  openSse: request({ accepts: operation, answers: streamAnswer, inOrder: false, from }),
  readSse: request({ accepts: text(64), answers: piece, inOrder: false, from }),
  cancelSse: request({ accepts: text(64), inOrder: false, from }),
  cancelRequest: request({ accepts: text(64), inOrder: false, from }),
  /** Sends a file that the user has picked straight from the disk. */
  uploadAppPackage: reshaped(
    request({ accepts: anything, answers: response, inOrder: false, from }),
    (ask, { pathForFile }) =>
      async (request: AppPackageRequest, file: PageFile): Promise<WebServiceResponse> => {
        const filePath = pathForFile(file);
        if (!filePath) throw new Error("app import requires a selected local file");
        return ask({ request, filePath, fileSize: file.size });
      },
  ),
});
