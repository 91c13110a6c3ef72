import { expect, test } from "vitest";
import { fileLocationLines } from "./location-lines.ts";

const china = { country: "中国", province: "浙江省", city: "杭州市" };
const latin = { country: "China", province: "Zhejiang", city: "Hangzhou" };

test.each([
  [{ location: { address: china } }, "中国浙江省杭州市", undefined],
  [{ location: { address: { ...latin, country_code: "cn" } } }, "ChinaZhejiangHangzhou", undefined],
  [{ location: { address: { ...latin, district: "Hangzhou" } } }, "China, Zhejiang, Hangzhou", undefined],
  [{ location: { address: { ...latin, formatted_address: " West Lake " } } }, "West Lake", undefined],
  [{ location: { latitude: 0, longitude: 8.5 }, exif: { GPSLatitude: "47 N" } }, undefined, "0, 8.5"],
  [{ exif: { GPSPosition: "46.0207 ; 7.7491" } }, undefined, "46.0207, 7.7491"],
  [{ exif: { GPSPosition: "46", GPSLatitude: "12.5° S", GPSLongitude: "-3 W" } }, undefined, "-12.5, -3"],
  [{ exif: { GPSLatitude: "95 N", GPSLongitude: 7 } }, undefined, undefined],
  [{ location: { latitude: "north", longitude: 7 }, exif: { GPSLatitude: 5 } }, undefined, undefined],
  [undefined, undefined, undefined],
])("%j is at %s, %s", (more, address, coordinates) =>
  expect(fileLocationLines(more)).toEqual({ address, coordinates }),
);
