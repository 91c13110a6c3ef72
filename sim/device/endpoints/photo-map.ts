import { flag, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { MAP_CONSENT } from "../files/device-files.ts";
import type { FileEntry } from "../files/entry.ts";
import { hiddenJson } from "../files/hidden-json.ts";
import { cellsOf, picturesByPlace, picturesIn, placeOf } from "../people/located.ts";
import { ok } from "../replies.ts";
import { rowOf } from "./file-index.ts";

const MAP = "/api/v1/file/map";
const MOST_CELLS = 2000;

const consent = keptFor((device) =>
  hiddenJson(device.files, MAP_CONSENT, record({ enabled: flag }), () => ({ enabled: false })),
);

const coverOf = ({ path, file_type, created_at }: FileEntry) => ({ id: path, path, file_type, created_at });
/** A cell is about as large as a bubble at this zoom. */
const precisionAt = (zoom: number) => Math.min(Math.max(Math.ceil((zoom + 1) / 2.5), 1) + 1, 9);

/** Where pictures were taken. Nothing here asks an outside service. */
export const photoMapEndpoints: Endpoint[] = [
  endpoint("GET", `${MAP}/consent`, noBody, (_, device) => ok(consent(device).value)),
  endpoint("PUT", `${MAP}/consent`, record({ enabled: flag }), ({ body }, device) => {
    const { value, save } = consent(device);
    value.enabled = body.enabled;
    save();
    return ok(value);
  }),
  endpoint("GET", `${MAP}/clusters`, noBody, async ({ query }, device) => {
    const asked = (name: string) => Number(query.get(name));
    const precision = precisionAt(asked("zoom"));
    const isBetween = (value: number, name: string) => value >= asked(`min_${name}`) && value <= asked(`max_${name}`);
    const cells = (await cellsOf(device, precision)).filter(
      ({ lat, lon }) => isBetween(lat, "lat") && isBetween(lon, "lon"),
    );
    const shown = cells.length > MOST_CELLS ? cells.toSorted((a, b) => b.total - a.total).slice(0, MOST_CELLS) : cells;
    const clusters = shown.map(({ cover, ...cell }) => ({ ...cell, cover: coverOf(cover) }));
    return ok({ precision, truncated: cells.length > MOST_CELLS, clusters });
  }),
  endpoint("GET", `${MAP}/photos`, noBody, async ({ query }, device) => {
    const [page, size] = [Number(query.get("page")) || 1, Number(query.get("size")) || 100];
    const pictures = await picturesIn(device, (query.get("geohash") ?? "").split(";"));
    const rows = pictures.slice((page - 1) * size, page * size);
    const items = rows.map(({ entry, lat, lon }) => ({
      ...rowOf(device, entry),
      location: { file_id: entry.path, lat, lon },
    }));
    return ok({ items, total: pictures.length, page, size, place: placeOf(pictures) });
  }),
  endpoint("GET", `${MAP}/places`, noBody, async ({ query }, device) => {
    const [page, size] = [Number(query.get("page")) || 1, Number(query.get("size")) || 100];
    const cities = (await picturesByPlace(device))
      .map(({ place, pictures }) => ({ ...place, total_photos: pictures.length, cover: coverOf(pictures[0]!.entry) }))
      .toSorted((a, b) => b.total_photos - a.total_photos);
    const countries = [...Map.groupBy(cities, ({ country }) => country)].map(([country, own]) => ({
      country,
      total_photos: own.reduce((sum, { total_photos: count }) => sum + count, 0),
      city_total: own.length,
      cities: own.slice(0, Number(query.get("city_size")) || own.length),
    }));
    const found = query.get("view") === "country" ? countries : cities;
    return ok({ items: found.slice((page - 1) * size, page * size), total: found.length, page, size });
  }),
  endpoint("GET", `${MAP}/places/photos`, noBody, async ({ query }, device) => {
    const [page, size] = [Number(query.get("page")) || 1, Number(query.get("size")) || 100];
    const isMeant = ({ place }: { place: Record<string, string | undefined> }) =>
      ["country", "province", "city"].every((key) => !query.get(key) || query.get(key) === place[key]);
    const pictures = (await picturesByPlace(device)).filter(isMeant).flatMap((one) => one.pictures);
    const items = pictures.slice((page - 1) * size, page * size).map(({ entry }) => rowOf(device, entry));
    return ok({ items, total: pictures.length, page, size, place: placeOf(pictures) });
  }),
];
