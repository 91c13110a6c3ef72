import { WebSocket } from "ws";
import type { Caller, Log, Page, ShellWindow } from "#platform/shell.ts";
import { LONGEST_VOICE_MESSAGE, type realtimeVoiceCalls } from "#shared/bridge/voice-calls.ts";
import type { ReadBy } from "#shared/readers.ts";

type VoiceEvent = ReadBy<(typeof realtimeVoiceCalls)["members"]["onEvent"]["gives"]>;
type Wish = { id: string; url: string; token: string; taskId: string };
type Around = {
  /** The addresses of the AI services, from the application's own settings. */
  clouds: readonly string[];
  log: Log;
  tell: (event: VoiceEvent, window: ShellWindow) => void;
};

const PATH = "/ai/v1/realtime";
/** One that ends beside one that begins. */
const MOST_LINES = 2;
const HANDSHAKE_MS = 10_000;

/** The sockets on which pages talk with the cloud. A token leaves only for the cloud that it is for. */
export class VoiceLines {
  readonly #around: Around;
  readonly #lines = new Map<Page, Map<string, WebSocket>>();

  constructor(around: Around) {
    this.#around = around;
  }

  readonly open = ({ id, url, token, taskId }: Wish, { page, window }: Caller): string => {
    if (!this.#isOwnCloud(url)) throw new Error("this address isn't the voice of the cloud");
    const lines = this.#linesOf(page);
    if (lines.has(id) || lines.size >= MOST_LINES) throw new Error("too many voice lines");
    const { log, tell } = this.#around;
    const socket = new WebSocket(url, {
      headers: { authorization: `Bearer ${token}` },
      followRedirects: false,
      maxPayload: LONGEST_VOICE_MESSAGE,
      handshakeTimeout: HANDSHAKE_MS,
      perMessageDeflate: false,
    });
    lines.set(id, socket);
    const isCurrent = () => lines.get(id) === socket;
    socket.on("open", () => isCurrent() && tell({ id, type: "open" }, window));
    socket.on("message", (data, isBinary) => {
      if (isCurrent() && !isBinary) tell({ id, type: "message", data: (data as Buffer).toString() }, window);
    });
    socket.on("error", ({ message }) => {
      log("warning", `[realtime-voice] ${taskId.slice(0, 80)} failed: ${message}`);
      if (isCurrent()) tell({ id, type: "error" }, window);
    });
    socket.on("close", () => {
      if (!isCurrent()) return;
      lines.delete(id);
      tell({ id, type: "close" }, window);
    });
    return id;
  };

  send(page: Page, id: string, text: string): void {
    const socket = this.#lines.get(page)?.get(id);
    if (socket?.readyState === WebSocket.OPEN) socket.send(text);
  }

  /** What was sent before still arrives. */
  close(page: Page, id: string): void {
    const lines = this.#lines.get(page);
    const socket = lines?.get(id);
    lines?.delete(id);
    if (socket?.readyState === WebSocket.OPEN) socket.close();
    else socket?.terminate();
  }

  #linesOf(page: Page): Map<string, WebSocket> {
    const known = this.#lines.get(page);
    if (known) return known;
    const lines = new Map<string, WebSocket>();
    this.#lines.set(page, lines);
    page.life.add(() => {
      this.#lines.delete(page);
      const left = [...lines.values()];
      lines.clear();
      for (const socket of left) socket.terminate();
    });
    return lines;
  }

  #isOwnCloud(address: string): boolean {
    const url = URL.parse(address);
    if (!url || url.username || url.password || url.hash) return false;
    return this.#around.clouds.some((cloud) => {
      const own = new URL(cloud + PATH);
      return (
        url.protocol === own.protocol.replace("http", "ws") && url.host === own.host && url.pathname === own.pathname
      );
    });
  }
}
