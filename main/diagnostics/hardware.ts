import { arch, cpus, platform, release, totalmem } from "node:os";

/** A text of the system as it may be told: one line, or nothing. */
export function boundedSystemValue(value: unknown, maxLength: number): string | undefined {
  // oxlint-disable-next-line no-control-regex
  if (typeof value !== "string" || /[\u0000-\u001f\u007f-\u009f]/.test(value)) return undefined;
  const plain = value.trim().replace(/\s+/g, " ");
  return plain && plain.length <= maxLength ? plain : undefined;
}

const NAMES: Readonly<Record<string, string>> = { darwin: "macOS", win32: "Windows", linux: "Linux" };

function attempt<T>(probe: () => T): T | undefined {
  try {
    return probe();
  } catch {
    return undefined;
  }
}

let known: Readonly<Record<string, string>> | undefined;
/** What kind of computer it is, without anything that only this one has. */
export function desktopHardwareDimensions(): Readonly<Record<string, string>> {
  if (known) return known;
  const processors = attempt(cpus) ?? [];
  const gigabytes = Math.round(((attempt(totalmem) ?? 0) / 1024 ** 3) * 10) / 10;
  const found = {
    "client.platform": platform(),
    "os.name": NAMES[platform()] ?? platform(),
    "os.version": boundedSystemValue(attempt(release), 64),
    "device.arch": arch(),
    "device.cpu_model": boundedSystemValue(processors[0]?.model, 128),
    "device.cpu_cores": processors.length >= 1 && processors.length <= 256 ? String(processors.length) : undefined,
    "device.memory_gb": gigabytes > 0 && gigabytes <= 1_048_576 ? String(gigabytes) : undefined,
  };
  known = Object.fromEntries(
    Object.entries(found).filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
  return known;
}
