import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import type { Server, Socket } from "node:net";
import { promisify } from "node:util";
import { systemProgram } from "../windows/without-window.ts";

const run = promisify(execFile);
const ANSWERS_WITHIN = { timeout: 5000, windowsHide: true };

const hexPort = (port: number) => port.toString(16).toUpperCase().padStart(4, "0");
/** As the system writes it: the last number first. */
const hexAddress = (ipv4: string) =>
  ipv4
    .split(".")
    .toReversed()
    .map((part) => Number(part).toString(16).toUpperCase().padStart(2, "0"))
    .join("");

/** The user whose program holds the other end, from the system's own list of connections. */
async function ownerOnLinux({
  remoteAddress = "",
  remotePort = 0,
  localPort = 0,
}: Socket): Promise<number | undefined> {
  const from = `${hexAddress(remoteAddress)}:${hexPort(remotePort)}`;
  // A program that speaks both kinds of addresses stands in the second list.
  for (const list of ["/proc/net/tcp", "/proc/net/tcp6"]) {
    for (const line of (await readFile(list, "utf8").catch(() => "")).split("\n")) {
      const [, own = "", other = "", , , , , user] = line.trim().split(/\s+/);
      if (own.endsWith(from) && other.endsWith(`:${hexPort(localPort)}`)) return Number(user);
    }
  }
  return undefined;
}

async function isOfThisUser(socket: Socket): Promise<boolean> {
  const { remotePort, localPort, remoteAddress } = socket;
  if (!remotePort || !localPort) return false;
  if (process.platform === "linux") return (await ownerOnLinux(socket)) === process.getuid?.();
  if (process.platform === "darwin") {
    // Who isn't the system's owner sees here only what belongs to the same user.
    const asked = ["-nP", "-a", "-u", String(process.getuid?.()), `-iTCP@${remoteAddress}:${remotePort}`, "-Fn"];
    const { stdout } = await run("/usr/sbin/lsof", asked, ANSWERS_WITHIN);
    return stdout.includes(`:${remotePort}->`) && stdout.includes(`:${localPort}\n`);
  }
  const { stdout } = await run(systemProgram("netstat.exe"), ["-ano", "-p", "TCP"], ANSWERS_WITHIN);
  const ends = [`${remoteAddress}:${remotePort}`, `:${localPort}`] as const;
  const rows = stdout.split("\n").map((line) => line.trim().split(/\s+/));
  const row = rows.find(([, own, other]) => own === ends[0] && other?.endsWith(ends[1]));
  const process_ = Number(row?.at(-1));
  if (!process_) return false;
  // The system lets nobody reach for a program of somebody else. This only asks; nothing ends.
  process.kill(process_, 0);
  return true;
}

/**
 * Lets only programs of the user in who runs this one. A port is open to every account of the computer, and all of them
 * can read with which addresses a program was started.
 */
export function onlyThisUser<Kind extends Server>(server: Kind): Kind {
  const accepts = server.listeners("connection") as ((socket: Socket) => void)[];
  server.removeAllListeners("connection");
  server.on("connection", (socket: Socket) => {
    const failed = () => socket.destroy();
    socket.on("error", failed);
    socket.pause();
    const decide = async () => {
      const isOwn = await isOfThisUser(socket).catch(() => false);
      if (!isOwn || socket.destroyed) return void socket.destroy();
      socket.off("error", failed);
      for (const accept of accepts) accept.call(server, socket);
      socket.resume();
    };
    void decide();
  });
  return server;
}
