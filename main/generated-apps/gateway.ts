import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { onlyThisUser } from "#platform/common/only-this-user.ts";
import type { Log } from "#platform/shell.ts";
import type { AppGatewayStatus } from "#shared/bridge/app-calls.ts";
import {
  deviceLabelFor,
  isAllowedGatewayRequest,
  isAllowedGatewayUpgrade,
  parseGatewayHost,
  resolveUpstreamUrl,
  rewriteUpstreamLocation,
} from "./addresses.ts";
import { sendErrorPage } from "./error-page.ts";
import { Forwarder } from "./forward.ts";

const APP_GATEWAY_PORTS = [47_610, 47_611, 47_612, 47_613, 47_614, 47_615, 47_616, 47_617];

/** The device that the main window works with, and where it answers. */
export type AppGatewayTarget = { origin: string; deviceSn: string };

export function normalizeGatewayInput(
  input: { baseUrl: string; deviceSn: string } | null,
): AppGatewayTarget | undefined {
  const url = URL.parse(input?.baseUrl.trim() ?? "");
  const deviceSn = input?.deviceSn.trim();
  if (url?.protocol !== "http:" || url.username || url.password || !deviceSn) return undefined;
  return { origin: url.origin, deviceSn };
}

type Options = { log: Log; ports?: readonly number[]; timeoutMs?: number };

/** Lets the browsers of this computer open the apps of the device, each under a host name of its own. */
export class AppGateway {
  readonly #log: Log;
  readonly #ports: readonly number[];
  readonly #forwarder: Forwarder;
  #listener: Server | undefined;
  #port: number | null = null;
  #target: AppGatewayTarget | undefined;

  constructor({ log, ports = APP_GATEWAY_PORTS, timeoutMs }: Options) {
    this.#log = log;
    this.#ports = ports;
    this.#forwarder = new Forwarder(log, timeoutMs);
  }

  async start(): Promise<AppGatewayStatus> {
    if (this.#listener) return this.getStatus();
    const listener = onlyThisUser(createServer((request, response) => this.handleRequest(request, response)));
    listener.on("upgrade", (request, socket, head) => this.handleUpgrade(request, socket, head));
    // Uploads take as long as they take.
    listener.requestTimeout = 0;
    this.#listener = listener;
    for (const port of this.#ports) {
      if (!(await listens(listener, port))) continue;
      listener.on("error", (error) => this.#log("error", "[app-gateway] server error", error));
      this.#port = (listener.address() as AddressInfo | null)?.port ?? port;
      return this.getStatus();
    }
    this.#listener = undefined;
    this.#log("warning", "[app-gateway] no free port; browser access disabled");
    return this.getStatus();
  }

  async stop(): Promise<void> {
    const listener = this.#listener;
    this.#listener = undefined;
    this.#port = null;
    this.#forwarder.end();
    if (!listener?.listening) return;
    await new Promise<void>((resolve) => {
      listener.close(() => resolve());
      listener.closeAllConnections();
    });
  }

  getStatus(): AppGatewayStatus {
    return {
      port: this.#port,
      hasTarget: this.#target !== undefined,
      deviceLabel: this.#target ? deviceLabelFor(this.#target.deviceSn) : null,
    };
  }

  getTarget(): AppGatewayTarget | undefined {
    return this.#target && { ...this.#target };
  }

  setTarget(input: { baseUrl: string; deviceSn: string } | null): AppGatewayStatus {
    const next = normalizeGatewayInput(input);
    const before = this.#target;
    // No stream may stay with the device before.
    if (next?.origin !== before?.origin || next?.deviceSn !== before?.deviceSn) this.#forwarder.cutAll();
    this.#target = next;
    return this.getStatus();
  }

  handleRequest(request: IncomingMessage, response: ServerResponse): void {
    if (this.#port === null) {
      response.destroy();
      return;
    }
    const { headers, method = "GET", url = "/" } = request;
    const host = parseGatewayHost(headers.host, this.#port);
    const target = this.#target;
    if (!host || !isAllowedGatewayRequest(headers, method, this.#port)) sendErrorPage(response, 403);
    else if (!target) sendErrorPage(response, 503);
    else if (host.deviceLabel !== deviceLabelFor(target.deviceSn)) sendErrorPage(response, 409);
    else {
      const upstream = resolveUpstreamUrl(target.origin, host.appName, url);
      if (!upstream) {
        sendErrorPage(response, 400);
        return;
      }
      this.#forwarder.request(request, response, {
        url: upstream,
        relocated: (location) => rewriteUpstreamLocation(location, host.appName, target.origin),
        failed: (response) => sendErrorPage(response, 502),
      });
    }
  }

  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { headers, url = "/" } = request;
    const port = this.#port;
    const host = port === null ? undefined : parseGatewayHost(headers.host, port);
    const target = this.#target;
    const isSameDevice = target && host?.deviceLabel === deviceLabelFor(target.deviceSn);
    const upstream = host && isSameDevice ? resolveUpstreamUrl(target.origin, host.appName, url) : undefined;
    if (port === null || !upstream || !isAllowedGatewayUpgrade(headers, port)) socket.destroy();
    else this.#forwarder.upgrade(request, socket, head, { url: upstream });
  }
}

function listens(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const settle = (bound: boolean) => {
      server.off("listening", yes).off("error", no);
      resolve(bound);
    };
    const yes = () => settle(true);
    const no = () => settle(false);
    server.once("listening", yes).once("error", no).listen(port, "127.0.0.1");
  });
}
