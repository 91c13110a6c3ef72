import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import type { World } from "../../world.ts";
import type { Cloud } from "../cloud.ts";
import { VoiceSession } from "./session.ts";

export const VOICE_PATH = "/ai/v1/realtime";
const MOST_KEPT = 20;

/** Takes the sockets over which users talk with the cloud's voice. */
export function acceptVoices(
  cloud: Cloud,
  world: World,
): (request: IncomingMessage, raw: Duplex, head: Buffer) => void {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 });
  return (request, raw, head) => {
    raw.on("error", () => raw.destroy());
    const path = request.url?.split("?")[0] ?? "";
    const { voice } = cloud;
    const status = statusOf(cloud, path, request.headers.authorization);
    const note = { time: world.now(), at: cloud.region, route: "cloud", path } as const;
    world.journal.add({
      ...note,
      method: "GET",
      status,
      executed: status === 101,
      ...(status === 404 && { unknown: true }),
    });
    if (status !== 101) {
      raw.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, raw, head, (socket) => {
      const session = new VoiceSession(socket, world, voice);
      voice.sessions = [...voice.sessions, session].slice(-MOST_KEPT);
      voice.open++;
      socket.on("error", () => socket.terminate());
      socket.on("message", (data) => session.take((data as Buffer).toString()));
      socket.on("close", () => {
        voice.open--;
        session.end();
        world.journal.add({ ...note, time: world.now(), method: "CLOSE", executed: true });
      });
    });
  };
}

function statusOf({ voice, tokens }: Cloud, path: string, authorization = ""): number {
  if (path !== VOICE_PATH) return 404;
  try {
    tokens.check(/^Bearer (.+)$/i.exec(authorization)?.[1]);
  } catch {
    return 401;
  }
  if (voice.trouble.refusals === 0) return 101;
  voice.trouble.refusals--;
  return 503;
}
