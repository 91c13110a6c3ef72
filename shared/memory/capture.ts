import { constant, flag, isRecord, oneOf, type Reader } from "../readers.ts";

/** What the memory can write down, each with a switch of its own. */
export const CAPTURE_LINES = ["keyboard", "clipboard", "windowText", "screenOcr", "clipboardImageOcr"] as const;
export type CaptureLine = (typeof CAPTURE_LINES)[number];
export type CaptureSwitches = Record<CaptureLine, boolean>;

export const isCaptureLine = (value: unknown): value is CaptureLine =>
  (CAPTURE_LINES as readonly unknown[]).includes(value);

/** Reading pictures costs a processor for seconds, so it is the user's own choice. */
const ON_AT_FIRST: CaptureSwitches = {
  keyboard: true,
  clipboard: true,
  windowText: true,
  screenOcr: false,
  clipboardImageOcr: false,
};

const ofEachLine = <T>(make: (line: CaptureLine) => T) =>
  Object.fromEntries(CAPTURE_LINES.map((line) => [line, make(line)])) as Record<CaptureLine, T>;

export function normalizeCapture(value: unknown): CaptureSwitches {
  const stored = isRecord(value) ? value : {};
  return ofEachLine((line) => flag(stored[line]) ?? ON_AT_FIRST[line]);
}

/** Why a line writes nothing down. */
export const REASONS = [
  "disabled",
  "paused",
  "platform-unsupported",
  "native-unavailable",
  "permission-denied",
  "secure-input-active",
  "foreground-blocked",
  "model-unavailable",
  "screen-permission-denied",
] as const;
export type CapabilityReason = (typeof REASONS)[number];
export type Capability = { available: true } | { available: false; reason: CapabilityReason };
export type Capabilities = Record<CaptureLine, Capability>;

export type CapabilityProbe = {
  enabled: boolean;
  paused: boolean;
  /** The window-text sensor is there. */
  nativeLoaded: boolean;
  hookAvailable?: boolean;
  accessibility: boolean;
  identityAllowed: boolean;
  secureInputActive: boolean;
  screenPermission: boolean;
  ocrAvailable: boolean;
  capture: CaptureSwitches;
  unsupported: readonly CaptureLine[];
};

export function capabilities(probe: CapabilityProbe): Capabilities {
  return ofEachLine((line) => {
    const reason = reasonOf(line, probe);
    return reason ? { available: false, reason } : { available: true };
  });
}

function reasonOf(line: CaptureLine, probe: CapabilityProbe): CapabilityReason | undefined {
  const isKeys = line === "keyboard" || line === "clipboard";
  if (!probe.enabled || !probe.capture[line]) return "disabled";
  if (probe.paused) return "paused";
  if (probe.unsupported.includes(line)) return "platform-unsupported";
  if (!isKeys && !probe.nativeLoaded) return "native-unavailable";
  if (line === "windowText" && !probe.accessibility) return "permission-denied";
  if (isKeys && !probe.hookAvailable) return "permission-denied";
  if (probe.secureInputActive) return "secure-input-active";
  if (!probe.identityAllowed) return "foreground-blocked";
  const readsPictures = line === "screenOcr" || line === "clipboardImageOcr";
  if (readsPictures && !probe.ocrAvailable) return "model-unavailable";
  return line === "screenOcr" && !probe.screenPermission ? "screen-permission-denied" : undefined;
}

/** What no switch and no right can change. */
const NEVER: readonly CapabilityReason[] = ["platform-unsupported", "native-unavailable"];

/** Nothing can be noted on this computer, whatever its user does. */
export function isNothingPossible(told: Capabilities): boolean {
  const lines = Object.values(told);
  return !lines.some((line) => line.available) && lines.some((line) => !line.available && NEVER.includes(line.reason));
}

const reason = oneOf(...REASONS);
const capability: Reader<Capability> = (value) => {
  if (!isRecord(value)) return undefined;
  if (constant(true)(value["available"])) return { available: true };
  const why = reason(value["reason"]);
  return value["available"] === false && why ? { available: false, reason: why } : undefined;
};

/** Undefined when a line is missing or can't be read. */
export const normalizeCapabilities: Reader<Capabilities> = (value) => {
  if (!isRecord(value)) return undefined;
  const lines = CAPTURE_LINES.map((line) => [line, capability(value[line])] as const);
  return lines.every(([, read]) => read) ? (Object.fromEntries(lines) as Capabilities) : undefined;
};
