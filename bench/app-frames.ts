import { fork } from "node:child_process";
import { Agent, createServer, request, type OutgoingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { deviceLabelFor, FRAME_HOSTS, frameOrigin } from "#main/generated-apps/addresses.ts";
import { AppClientAccess } from "#main/generated-apps/client-access.ts";
import { AppDoor } from "#main/generated-apps/door.ts";
import { AppQuestions } from "#main/generated-apps/questions.ts";
import type { Scope } from "#shared/scope.ts";
import { reference } from "./row.ts";

const here = fileURLToPath(import.meta.url);
const PATH = "/api/v1/apps/notes/http/";
const deviceSn = "BENCH";

/** Asks for an app's page of so many bytes, through one of the two ways. */
type Way = (bytes: number) => Promise<void>;
type Proxy = (target: string) => Promise<{ port: number; end: () => void }>;

/** The door of apps' frames and a usual proxy, both before the same program in a process of its own. */
export async function openWays(scope: Scope): Promise<{ ours: Way; reference: Way }> {
  const child = fork(here);
  scope.add(() => child.kill());
  const port = await new Promise<number>((resolve) => child.once("message", (given) => resolve(given as number)));
  const origin = `http://127.0.0.1:${port}`;

  const target = () => ({ origin, deviceSn });
  const access = new AppClientAccess(target);
  const door = await AppDoor.open(() => {});
  scope.add(() => door.end());
  door.follow({ access, questions: new AppQuestions(() => () => {}), target });
  await access.open({}, { appName: "notes", deviceSn, baseUrl: origin, frameName: "" });
  const frame = frameOrigin({ appName: "notes", deviceLabel: deviceLabelFor(deviceSn) });
  const headers = {
    host: new URL(frame).host,
    cookie: `app=${access.accessOf(frame)?.key}`,
    "sec-fetch-site": "same-origin",
  };

  const openProxy = await reference<Proxy>("http-proxy.mjs");
  const proxy = await openProxy(origin);
  scope.add(() => proxy.end());
  return { ours: wayTo(Number(door.hosts[FRAME_HOSTS]?.split(":")[1]), headers), reference: wayTo(proxy.port, {}) };
}

function wayTo(port: number, headers: OutgoingHttpHeaders): Way {
  // As many as a browser keeps open to one place.
  const agent = new Agent({ keepAlive: true, maxSockets: 6 });
  return (bytes) =>
    new Promise((resolve, reject) => {
      const asked = request({ host: "127.0.0.1", port, path: `${PATH}?n=${bytes}`, headers, agent }, (answer) => {
        let got = 0;
        answer.on("data", (chunk: Buffer) => (got += chunk.length));
        answer.on("end", () => (got === bytes ? resolve() : reject(new Error(`${got} of ${bytes} bytes`))));
      });
      asked.on("error", reject).end();
    });
}

if (process.argv[1] === here) {
  const piece = Buffer.alloc(1024 * 1024);
  const server = createServer((asked, answer) => {
    let left = Number(new URL(asked.url ?? "/", "http://app").searchParams.get("n"));
    answer.writeHead(200, { "content-length": left });
    const go = () => {
      while (left > 0) {
        const next = piece.subarray(0, Math.min(left, piece.length));
        left -= next.length;
        if (!answer.write(next)) return void answer.once("drain", go);
      }
      answer.end();
    };
    go();
  });
  server.keepAliveTimeout = 0;
  server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
}
