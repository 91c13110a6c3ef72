import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { Caller } from "#platform/shell.ts";
import { APP_PACKAGE_PATH, appPackageUploadTimeoutMs } from "#shared/app-package.ts";
import type {
  StreamPiece,
  WebServiceReply,
  WebServiceResponse,
  WebServiceStreamReply,
} from "#shared/bridge/web-service-calls.ts";
import { DEVICE_HTTP_TIMEOUT_MS, isRead } from "#shared/local-http.ts";
import { filledText, isRecord } from "#shared/readers.ts";
import { linkSignals } from "../device/link-signals.ts";
import { buildLocalFetchRequestBody, headersOf, sendLocalHttp } from "../device/local-http.ts";
import { openHttp, type Progress, TimeUp } from "../device/open-http.ts";
import { PageRequests } from "../device/page-requests.ts";
import { LAN_CONNECT_MS, type RoutedDevice } from "../device/send-device-request.ts";
import { failure, sendTo } from "../device/send-to.ts";
import type { WatchRequest } from "../device/watched-request.ts";
import type { GivenPaths } from "../files/given-paths.ts";
import { type Admission, PREFLIGHT_MS } from "./admission.ts";
import { webServiceRouteEligible } from "./eligible-routes.ts";
import { EventStreams } from "./event-streams.ts";
import type { NativeOptions, NativeRequests } from "./native-requests.ts";
import {
  normalizeLanTransferOrigin,
  normalizeOperation,
  normalizeOrigin,
  operationId,
  type WebServiceOperation,
} from "./operation.ts";

type Options = { native: NativeRequests; given: GivenPaths; watchRequest: WatchRequest };

const PIECE = 256 * 1024;
const MEGABYTE = 1024 * 1024;
const MOST_OPERATIONS = 64;
const STREAM_OPENING_MS = 60_000;
const UNAVAILABLE = { kind: "unavailable" } as const;
/** How long pages needn't ask for a device without a web service. */
const QUIET_MS = 30_000;

const NOT_SENT = failure(new Error("the web service doesn't take it"), false, performance.now());

/** Carries requests of pages, and the host's own, over the web service of devices that have one. */
export class WebServiceTransportController {
  readonly native: NativeRequests;
  readonly #options: NativeOptions & Omit<Options, "native">;
  readonly #requests = new PageRequests();
  readonly #streams = new EventStreams();
  /** Origins that are being asked what they offer. */
  readonly #asked = new Set<string>();
  #active = 0;

  constructor({ native, ...options }: Options) {
    this.native = native;
    this.#options = { ...native.options, ...options };
  }

  /** "unavailable" only when the device can't have run any of it: then the request may go the usual way. */
  async request(input: unknown, caller: Caller): Promise<WebServiceReply> {
    const operation = normalizeOperation(input, DEVICE_HTTP_TIMEOUT_MS, 4 * MEGABYTE);
    const device = operation && this.#deviceFor(caller, operation);
    if (!device) return UNAVAILABLE;
    const { path, deviceSn: sn, operationId: requestId, responseType, requiredContract: _, ...fields } = operation;
    const routed = { ...fields, sn, requestId, path, ...(responseType === "base64" && { responseType }) };
    const told = this.#options.watchRequest(caller.page, routed, (next) => sendTo(device, { ...next, sn, requestId }));
    let admitted: Admission | undefined;
    let isMissing: boolean | undefined;
    const result = await this.#counted(
      sendTo(device, routed, {
        run: (exchange) => this.#requests.run(caller.page, routed, exchange),
        send: async (exchange, signal) => {
          const { origin } = new URL(exchange.url);
          admitted = await this.#admit(caller, device, { ...operation, origin }, signal);
          isMissing = !admitted && this.#isKnown(device, { ...operation, origin });
          if (!admitted) throw new Error(NOT_SENT.error);
          const sent = sendLocalHttp({ ...exchange, url: origin + admitted.apiPrefix + path }, signal);
          const result = await sent.finally(admitted.releaseTunnel);
          isMissing = result.ok && (await this.#options.admission.hasEnded(admitted, origin, result.status, signal));
          if (isMissing) admitted = undefined;
          return result;
        },
      }),
    );
    told(admitted ? result : NOT_SENT);
    if (!admitted) return { ...UNAVAILABLE, ...(isMissing && { quietMs: QUIET_MS }) };
    if (!result.ok) return { kind: "failure", failure: result };
    const { status, headers, body, bodyBase64 } = result;
    const head = { status, headers, authRejectedBeforeExecution: wasRejected(admitted, status, headers) };
    return { kind: "response", ...head, body, ...(bodyBase64 !== undefined && { bodyBase64 }) };
  }

  cancelRequest(id: string, { page }: Caller): void {
    if (operationId(id) && !this.#streams.closeOf(page, id)) this.#requests.cancel(page, id);
  }

  /** The page reads the answer piece by piece. It ends with the page, with the device's binding, or by a cancel. */
  async openSse(input: unknown, caller: Caller): Promise<WebServiceStreamReply> {
    const operation = normalizeOperation(input, STREAM_OPENING_MS, 64 * MEGABYTE);
    const device = operation && this.#deviceFor(caller, operation);
    const route = device?.pool.selectRoute();
    if (!operation || !device || !route) return UNAVAILABLE;
    const { path, method, timeoutMs, maxBytes, operationId: requestId } = operation;
    const begun = performance.now();
    const scope = caller.page.life.child();
    this.#active += 1;
    scope.add(() => (this.#active -= 1));
    const over = new AbortController();
    const ends = linkSignals([device.lifetime.signal, over.signal]);
    scope.add(ends.release);
    scope.add(() => over.abort(new Error("the stream is over")));
    ends.signal.addEventListener("abort", () => scope.end(), { once: true });
    const timer = setTimeout(() => over.abort(new TimeUp(timeoutMs)), timeoutMs);
    const progress: Progress = { stage: "connect", reached: false };
    try {
      const admitted = await this.#admit(caller, device, { ...operation, origin: route.baseUrl }, ends.signal, true);
      if (!admitted) throw new Error(NOT_SENT.error);
      scope.add(admitted.releaseTunnel);
      const send = {
        ...buildLocalFetchRequestBody(operation),
        url: route.baseUrl + admitted.apiPrefix + path,
        method,
        connectMs: LAN_CONNECT_MS,
        freshConnection: !isRead(method),
      };
      const opening = async (cancelled: AbortSignal) => {
        const stop = () => over.abort(cancelled.reason);
        cancelled.addEventListener("abort", stop, { once: true });
        // The cancel of an opening doesn't concern what was opened.
        return openHttp(send, ends.signal, progress).finally(() => cancelled.removeEventListener("abort", stop));
      };
      const response = await this.#requests.run(caller.page, { requestId, method: "GET" }, opening);
      const { admission } = this.#options;
      if (await admission.hasEnded(admitted, route.baseUrl, response.statusCode ?? 0, ends.signal)) {
        response.destroy();
        scope.end();
        return UNAVAILABLE;
      }
      const streamId = this.#streams.add(caller.page, response, scope, {
        operationId: requestId,
        maxBytes,
        silenceMs: timeoutMs,
      });
      const [status, headers] = [response.statusCode ?? 0, headersOf(response)];
      return {
        kind: "stream",
        status,
        headers,
        authRejectedBeforeExecution: wasRejected(admitted, status, headers),
        streamId,
      };
    } catch (error) {
      scope.end();
      return progress.reached ? { kind: "failure", failure: failure(error, true, begun) } : UNAVAILABLE;
    } finally {
      clearTimeout(timer);
    }
  }

  readSse(streamId: string, { page }: Caller): Promise<StreamPiece> {
    return this.#streams.read(page, streamId);
  }

  cancelSse(streamId: string, { page }: Caller): void {
    this.#streams.close(page, streamId);
  }

  /** Sends a package from the disk straight to the device, over its web service or its plain API. */
  async uploadAppPackage(input: unknown, caller: Caller): Promise<WebServiceResponse> {
    if (!this.#options.isTrustedSender(caller)) throw new Error("app import requires the trusted main window");
    const { request, filePath, fileSize, ...others } = isRecord(input) ? input : {};
    const { baseUrl, ...rest } = isRecord(request) ? request : {};
    const timeoutMs = appPackageUploadTimeoutMs(Number(fileSize));
    const operation = normalizeOperation(rest, timeoutMs, MEGABYTE);
    const file = filledText(32_768)(filePath);
    const origin = normalizeLanTransferOrigin(baseUrl, this.#options.loopbackToo) ?? normalizeOrigin(baseUrl);
    if (!operation || !file || !origin || Object.keys(others).length || !isImport(operation))
      throw new Error("invalid app package upload");
    if (!this.#options.given.has(caller.window, file)) throw new Error("app import requires a selected local file");
    const { size } = await stat(file);
    if (size !== fileSize) throw new Error("the app package has changed since it was chosen");

    const { requiredContract: _, ...asked } = operation;
    const running = { requestId: operation.operationId, method: "GET" };
    return this.#requests.run(caller.page, running, async (cancelled) => {
      const timeUp = new AbortController();
      const tooLate = () => timeUp.abort(new Error("app package upload timed out"));
      const timer = setTimeout(tooLate, operation.timeoutMs);
      const { signal, release } = linkSignals([cancelled, timeUp.signal]);
      try {
        return await this.#sendPackage({ ...asked, baseUrl: origin }, { path: file, size }, caller, signal);
      } catch (error) {
        throw signal.aborted ? signal.reason : error;
      } finally {
        clearTimeout(timer);
        release();
      }
    });
  }

  async #sendPackage(
    operation: Omit<WebServiceOperation, "requiredContract"> & { baseUrl: string },
    file: { path: string; size: number },
    caller: Caller,
    signal: AbortSignal,
  ): Promise<WebServiceResponse> {
    const lifetime = { isCurrent: () => !signal.aborted, signal };
    const prepared = await this.native.prepareNativeTransfer(caller, operation, lifetime);
    if (prepared.kind === "legacy") throw new Error("app package device context unavailable");
    try {
      const { method, headers, timeoutMs, maxBytes } = operation;
      const read = () => createReadStream(file.path, { end: file.size - 1, highWaterMark: PIECE });
      const sent = { method, headers, url: prepared.url, bodyBlob: { size: file.size, read }, freshConnection: true };
      const limits = { timeoutMs, maxBytes: Math.min(maxBytes, MEGABYTE) };
      const result = await sendLocalHttp({ ...sent, ...limits }, prepared.signal);
      prepared.assertCurrent();
      if (!result.ok) throw new Error(result.error);
      const { status, body } = result;
      return { kind: "response", status, headers: result.headers, body, authRejectedBeforeExecution: false };
    } finally {
      prepared.dispose();
    }
  }

  /** Settles when no write of a page is under way. */
  written(): Promise<void> {
    return this.#requests.written();
  }

  #deviceFor(caller: Caller, operation: WebServiceOperation): RoutedDevice | undefined {
    const { isTrustedSender, getDevice } = this.#options;
    if (!isTrustedSender(caller) || this.#active >= MOST_OPERATIONS) return undefined;
    if (!webServiceRouteEligible({ ...operation, authSource: "device-storage" })) return undefined;
    const device = getDevice(operation.deviceSn);
    // Without a way now the usual road waits for one.
    return device?.pool.selectRoute() && device;
  }

  /** Whether nobody has to be asked what the device offers there. */
  #isKnown(device: RoutedDevice, asking: WebServiceOperation & { origin: string }): boolean {
    return this.#options.admission.isKnown(asking, isDirect(device, asking.origin));
  }

  async #counted<T>(work: Promise<T>): Promise<T> {
    this.#active += 1;
    return work.finally(() => (this.#active -= 1));
  }

  /** An ordinary request doesn't wait until it is known what the device offers; the ones after it profit. */
  async #admit(
    caller: Caller,
    device: RoutedDevice,
    asking: WebServiceOperation & { origin: string },
    signal: AbortSignal,
    isPatient = asking.requiredContract !== undefined,
  ): Promise<Admission | undefined> {
    const { origin } = asking;
    const direct = isDirect(device, origin);
    if (!direct && device.pool.routeOf("p2p")?.baseUrl !== origin) return undefined;
    const { admission } = this.#options;
    const ask = async (signal?: AbortSignal) => {
      const limits = { deadline: Date.now() + PREFLIGHT_MS, signal };
      const kind = { direct, expectedPrefix: "/bridge" } as const;
      return admission.admitNativeRoute(caller, asking, limits, kind).catch(() => undefined);
    };
    if (isPatient || this.#isKnown(device, asking)) return ask(signal);
    if (!this.#asked.has(origin)) {
      this.#asked.add(origin);
      void ask()
        .then((admitted) => admitted?.releaseTunnel())
        .finally(() => this.#asked.delete(origin));
    }
    return undefined;
  }
}

const isDirect = ({ pool }: RoutedDevice, origin: string) => pool.routeOf("lan")?.baseUrl === origin;

const wasRejected = (admitted: Admission, status: number, headers: Record<string, string>): boolean =>
  admitted.capabilityAuthRejection && status === 401 && headers["x-morvane-auth-rejection"] === "before-execution";

function isImport({ method, path, body }: WebServiceOperation): boolean {
  const [plain, query] = path.split("?");
  const isKnown = [...new URLSearchParams(query)].every(
    ([name, value]) => name === "agent_id" || (name === "on_conflict" && value === "replace"),
  );
  return method === "POST" && plain === APP_PACKAGE_PATH && body === undefined && isKnown;
}
