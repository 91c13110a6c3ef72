import { expect, test } from "vitest";
import { formatBytes, formatBootedAt, formatUptime, resolveLinkSpeedText } from "./figures.ts";
import { composeStorageCategories, deriveEntryStorage, formatStorageBytes } from "./storage.ts";

const TIB = 1_099_511_627_776;
const labels = { day: "d", hour: "h", minute: "min" };

test("figures of a device read as they should, odd ones included", () => {
  const sizes = [0, -1, Number.NaN, 1023, 1536, TIB, TIB * 1024].map((bytes) => formatBytes(bytes));
  expect(sizes).toEqual(["0 B", "-", "-", "1023 B", "1.5 KB", "1.0 TB", "1024.0 TB"]);
  expect(formatBytes(1536, 2)).toBe("1.50 KB");
  const times = [90_061, 3700, 30, 59, 86_400, 0, -5].map((seconds) => formatUptime(seconds, labels));
  expect(times).toEqual(["1 d 1 h", "1 h 1 min", "1 min", "1 min", "1 d 0 h", "-", "-"]);
  expect(formatUptime(90_061, { day: "일", hour: "시간", minute: "분" })).toBe("1일 1시간");
  expect(formatBootedAt(60, new Date(2025, 2, 7, 9, 6).getTime())).toBe("2025/3/7 09:05");
  const link = (speed: string, status: string, name = "eth0") => ({ name, speed, status });
  const all = [
    link("1000", "Down"),
    link("", "up"),
    link("0", "up"),
    link("10", "No carrier"),
    link("1000Mb/s", "up", "lan"),
  ];
  expect([resolveLinkSpeedText(all), resolveLinkSpeedText([])]).toEqual(["lan 1000Mb/s", null]);
});

test.each([
  [5e8, 1000, "500 MB"],
  [1.5e9, undefined, "1.5 GB"],
  [2.5e11, 1000, "250 GB"],
  [2e12, 1000, "2.0 TB"],
  [1_073_741_824, 1024, "1.0 GB"],
  [999_600_000, 1000, "1000 MB"],
  [99_960_000_000, 1000, "100.0 GB"],
  [-1, 1000, "0 MB"],
])("%d bytes in units of %s are %s", (bytes, base, text) => expect(formatStorageBytes(bytes, base)).toBe(text));

test("storage is told in the device's own units, and its parts add up to what is used", () => {
  expect([
    deriveEntryStorage({ display_base: 1024, total_bytes: TIB, used_bytes: 2e12 }),
    deriveEntryStorage({ display_base: 1024, total_bytes: TIB, hardware_total_bytes: 4e12, used_bytes: 5 }),
    deriveEntryStorage({ total_bytes: 983e9, used_bytes: 5 }),
    deriveEntryStorage({ used_bytes: 5 }),
  ]).toEqual([
    { usedBytes: TIB, totalBytes: TIB, displayBase: 1024 },
    { usedBytes: 5, totalBytes: 4e12, displayBase: 1024 },
    { usedBytes: 5, totalBytes: 1e12, displayBase: 1000 },
    undefined,
  ]);
  const buckets = { image: { size: 100 }, video: { size: 250 }, audio: { size: -3 }, odd: { size: 9 } };
  const of = (usedBytes: number) =>
    Object.fromEntries(
      composeStorageCategories({ buckets, recycleBytes: 20, usedBytes, totalBytes: 1000 }).map((one) => [
        one.key,
        one.bytes,
      ]),
    );
  const own = { image: 100, video: 250, audio: 0, document: 0, other: 0, recycle: 20 };
  expect([of(600), of(300)]).toEqual([
    { ...own, system: 230 },
    { ...own, system: 0 },
  ]);
});
