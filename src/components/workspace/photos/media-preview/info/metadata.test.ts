import { expect, test } from "vitest";
import { mapAudioMetadata, mapPhotoCaptureMetadata, mapVideoMetadata } from "./metadata.ts";
import * as to from "./values.ts";

test.each([
  [to.formatExposureTime, 0.004, "1/250 s"],
  [to.formatExposureTime, "1/250", "1/250 s"],
  [to.formatExposureTime, 0.8, "1/1 s"],
  [to.formatExposureTime, 2.5, "2.5 s"],
  [to.formatExposureTime, 0, undefined],
  [to.formatDuration, 3725, "01:02:05"],
  [to.formatDuration, "1:02:03", "01:02:03"],
  [to.formatDuration, "45.6 s (approx)", "00:00:46"],
  [to.formatDuration, 0, "00:00:00"],
  [to.formatDuration, -1, undefined],
  [to.formatSampleRate, 48_000, "48 kHz"],
  [to.formatSampleRate, "16000 Hz", "16000 Hz"],
  [to.formatSampleRate, 800, "800 Hz"],
  [to.formatContainer, "video/x-matroska", "X-MATROSKA"],
  [to.formatContainer, "MOV", "QuickTime / MOV"],
  [to.formatDimensions, [4032, 3024], "4032 × 3024"],
  [to.formatDimensions, "4032x3024", "4032 × 3024"],
  [to.formatDimensions, [0, 100], undefined],
  [to.formatMeteringMode, 255, "other"],
  [to.formatMeteringMode, 0, undefined],
  [to.formatMeteringMode, "Spot", "Spot"],
  [to.formatFocalLength, "24.0 mm (35 mm equivalent: 36.0 mm)", "24 mm"],
  [
    (value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }),
    "2023:05:06 07:08:09+08:00",
    "2023-05-06 07:08:09",
  ],
  [
    (value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }),
    "2023-05-06T07:08:09.123Z",
    "2023-05-06 07:08:09",
  ],
  [(value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }), "2023:05-06 07:08:09", "-"],
  [(value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }), "0000:00:00 00:00:00", "-"],
  [(value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }), "2023:02:30 10:00:00", "-"],
  [(value: unknown) => ({ value: to.formatPhotoCaptureTime(value) }), 2023, "-"],
] as const)("%o shows %j as %j", (format, value, shown) => {
  const found = format(value, "");
  expect(found && Object.values(found)[0]).toBe(shown);
});

test.each([
  ["2 Mbps", 2_000_000],
  ["8 kbit/s", 8000],
  ["0 bps", undefined],
  [128_000, 128_000],
])("%j are %j bits a second", (value, rate) => {
  expect(to.bitrateInBps(value)).toBe(rate);
});

test("a camera's words come from its own table, and what a photo doesn't say is a dash", () => {
  const photo = mapPhotoCaptureMetadata({
    DateTimeOriginal: "2026:10:04 15:12:40",
    ImageSize: [0, 100],
    ImageWidth: 4032,
    ImageHeight: 3024,
    ExposureProgram: 0,
    CanonExposureMode: 3,
    FNumber: 1.78,
    GPSLatitude: "52 N",
    GPSLongitude: "13 E",
    GPSAltitude: 34.567,
  });
  expect(photo).toMatchObject({ capturedAt: "2026-10-04 15:12:40", dimensions: "4032 × 3024" });
  expect(photo.cameraRows.slice(0, 6)).toEqual([
    { key: "make", value: "-" },
    { key: "cameraModel", value: "-" },
    { key: "lensModel", value: "-" },
    { key: "focalLength", value: "-" },
    { key: "focalLength35mm", value: "-" },
    { key: "aperture", value: "f/1.8" },
  ]);
  expect(photo.cameraRows.slice(8)).toEqual([
    { key: "exposureMode", valueKey: "exposureAperturePriority" },
    { key: "gps", value: "52 N, 13 E, 34.57 m" },
  ]);
  expect(mapPhotoCaptureMetadata().capturedAt).toBe("-");
  expect(mapVideoMetadata({ Duration: 61, AvgBitrate: "2 Mbps", VideoFrameRate: 29.97 })).toEqual([
    { key: "frameRate", value: "29.97 fps" },
    { key: "duration", value: "00:01:01" },
    { key: "videoBitrate", value: "2 Mbps" },
  ]);
  expect(mapAudioMetadata({ Channels: 2, Artist: "n/a" })).toEqual([{ key: "audioChannels", valueKey: "stereo" }]);
});
