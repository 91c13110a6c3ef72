import { type Random, randomFrom } from "#shared/random.ts";
import { CORNERS, PLACES } from "./places.ts";

/** A picture that nobody has drawn yet. */
export type Picture = {
  name: string;
  isFilm: boolean;
  /** Seconds since 1970; 0 when nobody knows when it was taken. */
  takenAt: number;
  changedAt: number;
  /** Decides what is in it and how it looks. */
  look: number;
  place?: { lat: number; lon: number };
};

const DAY = 86_400;
const YEARS = 12;
/** Of a thousand pictures so many have no date. */
const UNDATED = 5;
const FILMS = 30;

type Day = { start: number; weight: number; place: number; night?: true };

/** The nights in which clocks are changed, in Europe and in America. People take pictures then, too. */
function clockChanges(year: number): number[] {
  const sunday = (month: number, from: number) => {
    const first = new Date(Date.UTC(year, month, from));
    return Date.UTC(year, month, from + ((7 - first.getUTCDay()) % 7)) / 1000;
  };
  return [sunday(2, 8), sunday(2, 25), sunday(9, 25), sunday(10, 1)];
}

function daysUntil(end: number, random: Random): Day[] {
  const last = Math.floor(end / DAY) * DAY;
  const first = last - Math.round(YEARS * 365.25) * DAY;
  const years = Array.from({ length: YEARS + 2 }, (_, at) => new Date(first * 1000).getUTCFullYear() + at);
  const nights = new Set(years.flatMap(clockChanges));
  const days: Day[] = [];
  let trip = { left: 0, place: 0 };
  for (let start = first; start < last; start += DAY) {
    if (trip.left > 0) trip.left -= 1;
    else if (random(55) === 0) trip = { left: 3 + random(9), place: 1 + random(PLACES.length - 1) };
    else trip.place = 0;
    const isWeekend = [0, 6].includes(new Date(start * 1000).getUTCDay());
    const usual = random(3) ? random(isWeekend ? 24 : 9) : 0;
    const day = { start, weight: trip.place ? 60 + random(180) : usual, place: trip.place };
    days.push(nights.has(start) ? { ...day, weight: 50, night: true } : day);
  }
  return days;
}

const stamp = (seconds: number) =>
  new Date(seconds * 1000).toISOString().slice(0, 19).replace("T", "_").replaceAll(/[-:]/g, "");

/** As many pictures as wanted, from twelve years until `end`; always the same ones. */
export function planPictures(total: number, end: number): Picture[] {
  const random = randomFrom(total);
  const undated = Math.floor((total * UNDATED) / 1000);
  const days = daysUntil(end, random);
  const weight = days.reduce((sum, day) => sum + day.weight, 0);
  const pictures: Picture[] = [];
  const names = new Set<string>();
  let passed = 0;
  for (const day of days) {
    passed += day.weight;
    const wanted = Math.round(((total - undated) * passed) / weight) - pictures.length;
    for (const takenAt of timesOf(day, wanted, random)) {
      const isFilm = random(1000) < FILMS;
      const { lat, lon } = PLACES[day.place] ?? PLACES[0];
      const near = { lat: lat + (random(2000) - 1000) / 20_000, lon: lon + (random(2000) - 1000) / 20_000 };
      const name = freeName(`${isFilm ? "VID" : "IMG"}_${stamp(takenAt)}`, isFilm ? ".mp4" : ".jpg", names);
      const picture = { name, isFilm, takenAt, changedAt: takenAt, look: random(2 ** 30) };
      pictures.push(random(5) ? { ...picture, place: near } : picture);
    }
  }
  for (const [at, { lat, lon }] of CORNERS.entries()) {
    const picture = pictures.at(-20 * (at + 1));
    if (picture) picture.place = { lat, lon };
  }
  for (let at = 1; at <= undated; at += 1) {
    const name = `Scan ${String(at).padStart(4, "0")}.jpg`;
    pictures.push({ name, isFilm: false, takenAt: 0, changedAt: end - at * 60, look: random(2 ** 30) });
  }
  return pictures;
}

function timesOf({ start, night }: Day, wanted: number, random: Random): number[] {
  const times: number[] = [];
  while (times.length < wanted) {
    // The hours around both changes, for clocks of every zone that has them.
    const at = night ? start + random(12 * 3600) : start + 7 * 3600 + random(15 * 3600);
    const burst = random(14) ? 1 : 3 + random(8);
    for (let shot = 0; shot < burst && times.length < wanted; shot += 1) times.push(at);
  }
  return times.toSorted((a, b) => a - b);
}

function freeName(stem: string, end: string, taken: Set<string>): string {
  let name = stem + end;
  for (let at = 2; taken.has(name); at += 1) name = `${stem}_${at}${end}`;
  taken.add(name);
  return name;
}
