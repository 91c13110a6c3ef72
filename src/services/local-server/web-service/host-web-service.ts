import { APP_PACKAGE_PATH } from "#shared/app-package.ts";
import { fromBase64 } from "#shared/base64.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { WebServiceReply, WebServiceStreamReply } from "#shared/bridge/web-service-calls.ts";
import { replacementContractEligible, type ReplacementContract } from "#shared/device-contracts.ts";
import { desktop } from "#src/utils/desktop.ts";
import { transportError } from "../answer.ts";
import { gatewayCapability } from "../gateway-capability.ts";
import type { WebService, WebServiceAnswer, WebServiceRequest } from "./web-service.ts";

type HostService = NonNullable<NonNullable<ReturnType<typeof desktop>>["webService"]>;
type Head = Pick<Extract<WebServiceReply, { kind: "response" }>, "status" | "headers" | "authRejectedBeforeExecution">;

/** By serial number, until when, on a clock that nobody sets, the host needn't be asked about a device without a web service. */
const quiet = new BoundedMap<string, number>(64);
const isQuiet = ({ client, requiredContract }: WebServiceRequest) =>
  requiredContract === undefined && performance.now() < (quiet.get(client.deviceSn) ?? 0);

/** The device's web service, as the host reaches it. In a plain browser there is none. */
export const hostWebService: WebService = {
  admits: async (client, contract) => {
    const host = desktop();
    if (!client.managed || !host?.webService) return false;
    // The host carries nothing to the web service of a device that runs in the cloud.
    const route = await host.deviceConnections?.currentRoute?.(client.deviceSn);
    if (route?.kind === "cloud") return false;
    return replacementContractEligible(await gatewayCapability(client), contract as ReplacementContract);
  },

  carry: async (request) => {
    const service = desktop()?.webService;
    if (!service || !request.client.managed) return undefined;
    const { body, kind, bytes } = request;
    if (body instanceof File && request.path.split("?")[0] === APP_PACKAGE_PATH)
      return importApp(service, request, body);
    // The host takes texts, and answers a long body whole or not at all.
    if ((body !== undefined && typeof body !== "string") || bytes?.truncate) return undefined;
    return kind === "sse" ? stream(service, request) : ask(service, request);
  },
};

function operationOf(request: WebServiceRequest) {
  const { client, method, path, headers, body, timeoutMs, maxBytes, requiredContract, disableFailover, bytes } =
    request;
  return {
    operationId: crypto.randomUUID(),
    deviceSn: client.deviceSn,
    method,
    path,
    headers,
    timeoutMs: Math.ceil(timeoutMs),
    ...(typeof body === "string" && { body }),
    ...(maxBytes !== undefined && { maxBytes }),
    ...(requiredContract !== undefined && { requiredContract }),
    ...(disableFailover !== undefined && { disableFailover }),
    ...(bytes && { responseType: "base64" as const }),
  };
}

async function ask(service: HostService, request: WebServiceRequest): Promise<WebServiceAnswer | undefined> {
  if (isQuiet(request)) return undefined;
  const operation = operationOf(request);
  const reply = await settled(service, request, operation.operationId, service.request?.(operation));
  if (reply?.kind !== "response") return undefined;
  return answered(reply, reply.bodyBase64 === undefined ? reply.body : (fromBase64(reply.bodyBase64) ?? null));
}

async function stream(service: HostService, request: WebServiceRequest): Promise<WebServiceAnswer | undefined> {
  const operation = operationOf(request);
  const reply = await settled(service, request, operation.operationId, service.openSse?.(operation));
  if (reply?.kind !== "stream") return undefined;
  const { streamId } = reply;
  const release = () => void service.cancelSse?.(streamId).catch(() => {});
  request.signal?.addEventListener("abort", release, { once: true });
  const requireCurrent = () => {
    request.signal?.throwIfAborted();
    if (!request.isCurrent()) throw new Error("web-service stream is no longer current");
  };
  const pull = async (controller: ReadableStreamDefaultController<Uint8Array>) => {
    try {
      requireCurrent();
      const piece = await service.readSse?.(streamId);
      requireCurrent();
      if (piece?.kind === "chunk") return controller.enqueue(fromBase64(piece.chunkBase64) ?? new Uint8Array());
      if (piece?.kind !== "end") throw new Error(piece?.message ?? "stream unavailable");
      release();
      controller.close();
    } catch (error) {
      release();
      controller.error(error);
    }
  };
  return answered(reply, new ReadableStream({ pull, cancel: release }, { highWaterMark: 0 }));
}

/** Straight from the disk, because no page could hold it. */
async function importApp(
  service: HostService,
  request: WebServiceRequest,
  file: File,
): Promise<WebServiceAnswer | undefined> {
  const { deviceSn } = request.client;
  const route = await desktop()?.deviceConnections?.answeringRoute?.(deviceSn);
  if (!service.uploadAppPackage || !route || route.kind === "cloud" || !desktop()?.files?.getPathForFile?.(file))
    return undefined;
  request.onDispatch();
  const operation = { ...operationOf(request), baseUrl: route.transferBaseUrl };
  const reply = await cancellable(service, request, operation.operationId, service.uploadAppPackage(operation, file));
  return reply && answered(reply, reply.body);
}

/** Undefined when the request may still go the usual way. */
async function settled<Reply extends WebServiceReply | WebServiceStreamReply>(
  service: HostService,
  request: WebServiceRequest,
  operationId: string,
  asked: Promise<Reply> | undefined,
): Promise<Reply | undefined> {
  const reply = await cancellable(service, request, operationId, asked);
  if (reply?.kind === "unavailable" && reply.quietMs)
    quiet.set(request.client.deviceSn, performance.now() + reply.quietMs);
  if (!reply || reply.kind === "unavailable") return undefined;
  if (reply.kind !== "failure" || reply.failure.requestMayHaveReachedServer) request.onDispatch();
  if (reply.kind === "failure") throw transportError(reply.failure);
  return reply;
}

/** The host stops as soon as the caller doesn't want it any more. */
async function cancellable<T>(
  service: HostService,
  { signal }: WebServiceRequest,
  operationId: string,
  asked: Promise<T> | undefined,
): Promise<T | undefined> {
  const cancel = () => void service.cancelRequest?.(operationId).catch(() => {});
  signal?.addEventListener("abort", cancel, { once: true });
  if (signal?.aborted) cancel();
  return asked?.finally(() => signal?.removeEventListener("abort", cancel));
}

const answered = ({ status, headers, authRejectedBeforeExecution }: Head, body: BodyInit | null): WebServiceAnswer => ({
  response: new Response([204, 205, 304].includes(status) ? null : body, { status, headers }),
  authRejectedBeforeExecution,
});
