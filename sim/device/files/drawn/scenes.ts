import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { readJpegMarks } from "../picture/jpeg-marks.ts";

/** What all pictures are drawn from. */
export type Scene = { name: string; width: number; height: number; whole: Buffer; small: Buffer };
export type FilmScene = { duration: number; width: number; height: number; bytes: Buffer; cover: Scene };

const FOLDER = join(import.meta.dirname, "scenes");
const FILMS: Record<string, number> = { sails: 2995, campfire: 5005, ducks: 8003, "snow-house": 11_998 };

const read = (name: string) => readFileSync(join(FOLDER, name));

function sceneOf(name: string): Scene {
  const whole = read(`${name}.jpg`);
  const { width = 0, height = 0 } = readJpegMarks(whole) ?? {};
  return { name, width, height, whole, small: read(`${name}-small.jpg`) };
}

let known: { pictures: Scene[]; films: FilmScene[] } | undefined;

/** Read when the first picture is asked for. */
export function scenes() {
  known ??= {
    pictures: readdirSync(FOLDER)
      .toSorted()
      .flatMap((name) => (/^(?!.*-small).*\.jpg$/.test(name) ? [sceneOf(name.slice(0, -4))] : [])),
    films: Object.entries(FILMS).map(([name, duration]) => ({
      duration,
      width: 480,
      height: 360,
      bytes: read(`${name}.mp4`),
      cover: sceneOf(name),
    })),
  };
  return known;
}
