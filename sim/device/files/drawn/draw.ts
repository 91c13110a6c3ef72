import { cameraSegment, NOTES_LENGTH } from "./exif.ts";
import type { Picture } from "./plan.ts";
import { type FilmScene, type Scene, scenes } from "./scenes.ts";

/** How light and how colourful a picture is, against the scene that it is drawn from. */
const STRENGTHS = [0.82, 0.92, 1, 1.08, 1.18];
const LONGEST_COMMENT = 60_000;

/** Each scene's pictures differ in light, colour, side and length. */
function looks({ look, isFilm }: Picture) {
  const { pictures, films } = scenes();
  const [light, colour] = [STRENGTHS[look % 5] ?? 1, STRENGTHS[Math.floor(look / 5) % 5] ?? 1];
  const number = Math.floor(look / 50);
  return {
    film: isFilm ? (films[number % films.length] as FilmScene) : undefined,
    scene: pictures[number % pictures.length] as Scene,
    isMirrored: Math.floor(look / 25) % 2 === 1,
    light,
    colour,
    comment: look % LONGEST_COMMENT,
  };
}

/** What the device's index knows about a picture without drawing it. */
export function measuresOf(picture: Picture): { size: number; width: number; height: number; duration?: number } {
  const { film, scene, comment } = looks(picture);
  if (film) return { size: film.bytes.length, width: film.width, height: film.height, duration: film.duration };
  const { width, height, whole } = scene;
  return { size: whole.length + NOTES_LENGTH + 4 + comment, width, height };
}

/** The name of what is in it. */
export const sceneOf = (picture: Picture): string => {
  const { film, scene } = looks(picture);
  return (film?.cover ?? scene).name;
};

/** Whether its camera held it the other way round, as its notes say. */
export const isMirrored = (picture: Picture): boolean => looks(picture).isMirrored && !picture.isFilm;

export function draw(picture: Picture): { type: string; bytes: Buffer } {
  const { film, scene, comment } = looks(picture);
  if (film) return { type: "video/mp4", bytes: film.bytes };
  const filler = Buffer.alloc(4 + comment);
  filler.writeUInt16BE(0xfffe, 0);
  filler.writeUInt16BE(2 + comment, 2);
  return { type: "image/jpeg", bytes: developed(picture, scene.whole, filler) };
}

export function drawSmall(picture: Picture): Buffer {
  const { film, scene } = looks(picture);
  return developed(picture, (film?.cover ?? scene).small, Buffer.alloc(0));
}

/**
 * The picture with its camera's notes, and with light and colour of its own: those hang on the factors that stand before
 * the coded picture, so it costs next to nothing.
 */
function developed(picture: Picture, jpeg: Buffer, filler: Buffer): Buffer {
  const { isMirrored, light, colour, film } = looks(picture);
  const bytes = Buffer.from(jpeg);
  for (let at = 2; bytes.readUInt16BE(at) !== 0xffda; at += 2 + bytes.readUInt16BE(at + 2)) {
    if (bytes.readUInt16BE(at) !== 0xffdb) continue;
    const strength = (bytes[at + 4] ?? 0) === 0 ? light : colour;
    for (let factor = at + 5; factor < at + 69; factor += 1)
      bytes[factor] = Math.min(Math.max(Math.round((bytes[factor] ?? 1) * strength), 1), 255);
  }
  const { takenAt, place, look } = picture;
  const notes = cameraSegment({ takenAt, place, look, isMirrored: isMirrored && !film });
  return Buffer.concat([bytes.subarray(0, 2), notes, filler, bytes.subarray(2)]);
}
