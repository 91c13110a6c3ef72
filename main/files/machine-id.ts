import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { promisify } from "node:util";

type Probes = {
  run: (program: string, args: string[]) => Promise<string>;
  read: (path: string) => Promise<string>;
};

const system: Probes = {
  run: async (program, args) => (await promisify(execFile)(program, args, { timeout: 5000, windowsHide: true })).stdout,
  read: (path) => readFile(path, "utf8"),
};

/** The identifier that the operating system gives this computer, or null. Never fails. */
export async function probeMachineId(platform: string, probes: Probes = system): Promise<string | null> {
  try {
    return (await probe(platform, probes))?.trim() || null;
  } catch {
    return null;
  }
}

async function probe(platform: string, { run, read }: Probes): Promise<string | undefined> {
  if (platform === "linux") return read("/etc/machine-id");
  if (platform === "darwin") {
    const registry = await run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
    return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(registry)?.[1];
  }
  if (platform === "win32") {
    const key = "HKLM\\SOFTWARE\\Microsoft\\Cryptography";
    return /MachineGuid\s+REG_SZ\s+(\S+)/.exec(await run("reg.exe", ["query", key, "/v", "MachineGuid"]))?.[1];
  }
  return undefined;
}
