import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { boundedId, CHAT_UI_CONTRACT_VERSION_QUERY } from "#shared/chat-protocol.ts";
import { PC_NODE_PATH } from "#shared/pc-node.ts";
import { joinApp } from "../apps/app-sockets.ts";
import { appAddress, mayShowApp } from "../apps/serve-app.ts";
import { showBrowser } from "../browser/live-view.ts";
import { watchedSession, watchersOf } from "../browser/sessions.ts";
import type { Device, Way } from "../device.ts";
import { pcNodesOf } from "../pc-node/nodes.ts";
import { type Grant, grantOf } from "../tokens.ts";
import { onClientFrame } from "./client-frames.ts";
import { type Connection, greet } from "./connections.ts";

const MAX_FRAME_BYTES = 64 * 1024 * 1024;
const KINDS = new Map([
  ["/ws/chat", "chat"],
  ["/ws/events", "events"],
] as const);

/** Takes socket upgrades of one listener. */
export function acceptSockets(device: Device, way: Way): (request: IncomingMessage, raw: Duplex, head: Buffer) => void {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
  return (request, raw, head) => {
    // The other side may vanish at any moment; that ends this socket and nothing else.
    raw.on("error", () => raw.destroy());
    if (!device.power.isOn) {
      raw.destroy();
      return;
    }
    const [path = "", search = ""] = (request.url ?? "").split("?", 2);
    const query = new URLSearchParams(search);
    const app = appAddress(path);
    if (app) {
      const shows = mayShowApp(device, app.app, request.headers.cookie);
      if (shows) sockets.handleUpgrade(request, raw, head, (socket) => joinApp(device, app.app, socket));
      else raw.end("HTTP/1.1 401 Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n");
      return;
    }
    if (path === PC_NODE_PATH) {
      if (!grantOf(device, query.get("token")) || device.services !== "up")
        raw.end("HTTP/1.1 401 Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n");
      else sockets.handleUpgrade(request, raw, head, (socket) => pcNodesOf(device).join(socket, way));
      return;
    }
    const kind = KINDS.get(path as "/ws/chat");
    const grant = grantOf(device, query.get("token"));
    const watched = watchedSession(device, path, query);
    const status = watched ? 101 : statusFor(device, kind, grant);
    device.world.journal.add({
      time: device.world.now(),
      at: device.sn,
      route: way,
      method: "GET",
      path,
      query: search,
      status,
      executed: status === 101,
      ...(!kind && !watched && { unknown: true }),
    });
    if (watched) {
      sockets.handleUpgrade(request, raw, head, (socket) => {
        socket.on("error", () => socket.terminate());
        watchersOf(device).set(socket, way);
        socket.on("close", () => watchersOf(device).delete(socket));
        showBrowser(socket, watched);
      });
      return;
    }
    if (status !== 101 || !kind || !grant) {
      raw.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, raw, head, (socket) => {
      const connection: Connection = {
        kind,
        way,
        socket,
        grant,
        agentId: boundedId(query.get("agent_id")) ?? "main",
        sessionId: boundedId(query.get("session_id")),
        acks: query.get("send_ack") === "1" && !device.chat.traits.noAcks,
        resumes: query.get("resume_v2") === "1",
        follows: new Set(),
        silent: false,
      };
      socket.on("error", () => socket.terminate());
      if (!greet(device, connection, query.get(CHAT_UI_CONTRACT_VERSION_QUERY))) return;
      device.chat.connections.add(connection);
      socket.on("close", () => device.chat.connections.delete(connection));
      socket.on("message", (data, binary) => {
        if (!connection.silent) onClientFrame(device, connection, binary ? "" : (data as Buffer).toString("utf8"));
      });
    });
  };
}

function statusFor(device: Device, kind: Connection["kind"] | undefined, grant: Grant | undefined): number {
  if (!kind) return 404;
  if (device.services !== "up") return 503;
  if (!grant) return 401;
  if (device.chat.refusals[kind] === 0) return 101;
  device.chat.refusals[kind]--;
  return 503;
}
