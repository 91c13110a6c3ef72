import { constant, mapped, oneOf, or, record, text, type ReadBy, type Reader } from "#shared/readers.ts";
import { call, domain } from "../device-call.ts";
import { whenMissing } from "../missing-route.ts";
import { clamped, isTrue, recordOrEmpty, truncatedCount } from "./readers.ts";

export const AMBIENT_EFFECTS = ["breathe", "static", "flow", "rainbow", "blink"] as const;

const color = mapped(text(64), (value) =>
  /^#[0-9a-f]{6}$/i.test(value.trim()) ? value.trim().toUpperCase() : undefined,
);

/** "7:05" and "07:05" are both five past seven. */
const clock: Reader<string> = mapped(text(16), (value) => {
  const [, hour = "", minute = ""] = /^(\d{1,2}):(\d\d)$/.exec(value.trim()) ?? [];
  return hour && Number(hour) < 24 && Number(minute) < 60 ? `${hour.padStart(2, "0")}:${minute}` : undefined;
});

const percent = clamped(0, 100);

const night = record({
  enabled: isTrue,
  start: or(clock, "23:00"),
  end: or(clock, "07:00"),
  brightness: or(percent, 30),
});

const settings = record({
  mode: or(constant("custom"), "brand-default"),
  color: or(color, "#FFFFFF"),
  effect: or(oneOf(...AMBIENT_EFFECTS), "breathe"),
  period_ms: or(truncatedCount, 0),
  brightness: or(percent, 50),
  night: (value) => night(recordOrEmpty(value)),
});

/** The light of the device's case. What can't be read is as the device comes from the shop. */
export const ambientLight: Reader<ReadBy<typeof settings>> = (value) => settings(recordOrEmpty(value));
export type AmbientLightSettings = ReadBy<typeof ambientLight>;

/** The device's light can't be set, or not yet. */
export class AmbientLightNotSupportedError extends Error {
  override readonly name = "AmbientLightNotSupportedError";
}

const light = { reads: ambientLight, failure: whenMissing(AmbientLightNotSupportedError) };

export const createAmbientLightDomain = domain({
  getAmbientLightSettings: () => call("GET", "/api/v1/system/led-ambient", light),
  updateAmbientLightSettings: (settings: AmbientLightSettings) =>
    call("PUT", "/api/v1/system/led-ambient", { ...light, body: settings }),
});
