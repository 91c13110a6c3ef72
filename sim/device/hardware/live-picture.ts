import { scenes } from "../files/drawn/scenes.ts";

type Piece = { bytes: Buffer; seconds: number };
type Film = { head: Buffer; pieces: Piece[] };

const SHOWN = 5;

/** The films don't say how much their pictures ask of a player, and some players won't begin without that. */
function leveled(head: Buffer): Buffer {
  const told = Buffer.from(head);
  told[told.indexOf("vpcC") + 9] = 21;
  return told;
}

/** The boxes of a film that was written piece by piece: its head, then one pair of boxes for each piece. */
function cut(bytes: Buffer, length: number): Film {
  const film: Film = { head: Buffer.alloc(0), pieces: [] };
  const begins: number[] = [];
  let from = 0;
  for (let at = 0; at < bytes.length; at += bytes.readUInt32BE(at)) {
    const end = at + bytes.readUInt32BE(at);
    const kind = bytes.toString("latin1", at + 4, at + 8);
    if (kind === "moov") film.head = leveled(bytes.subarray(0, end));
    if (kind === "moof") {
      from = at;
      const time = bytes.indexOf("tfdt", at) + 4;
      begins.push(bytes[time] === 1 ? Number(bytes.readBigUInt64BE(time + 4)) : bytes.readUInt32BE(time + 4));
    }
    if (kind === "mdat") film.pieces.push({ bytes: bytes.subarray(from, end), seconds: 0 });
  }
  const clock = bytes.indexOf("mdhd") + 4;
  const scale = bytes.readUInt32BE(clock + (bytes[clock] === 1 ? 20 : 12));
  for (const [at, piece] of film.pieces.entries())
    piece.seconds = ((begins[at + 1] ?? length * scale) - (begins[at] ?? 0)) / scale;
  return film;
}

const films = new Map<string, Film>();
/** The film of a scene. */
function filmOf(scene: string): Film {
  const all = scenes().films;
  const found = all.find(({ cover }) => cover.name === scene) ?? all[0];
  if (!found) throw new Error("there is no film");
  const film = films.get(scene) ?? cut(found.bytes, found.duration / 1000);
  films.set(scene, film);
  return film;
}

/** What a camera sees now: the same film goes round, and its list moves on with the time. */
export function livePlaylist(scene: string, now: number, token: string): string {
  const { pieces } = filmOf(scene);
  const round = pieces.reduce((sum, { seconds }) => sum + seconds, 0);
  const rounds = Math.floor(now / 1000 / round);
  let left = now / 1000 - rounds * round;
  let last = rounds * pieces.length;
  for (const { seconds } of pieces) {
    if (left < seconds) break;
    left -= seconds;
    last++;
  }
  const first = last - SHOWN;
  const query = `?token=${encodeURIComponent(token)}`;
  const lines = Array.from({ length: SHOWN }, (_, at) => {
    const number = first + at;
    const piece = pieces[number % pieces.length];
    const isNewRound = number % pieces.length === 0;
    return [
      ...(isNewRound ? ["#EXT-X-DISCONTINUITY"] : []),
      `#EXTINF:${piece?.seconds.toFixed(3)},`,
      `${number}.m4s${query}`,
    ];
  });
  return [
    "#EXTM3U",
    "#EXT-X-VERSION:7",
    `#EXT-X-TARGETDURATION:${Math.ceil(Math.max(...pieces.map(({ seconds }) => seconds)))}`,
    `#EXT-X-MEDIA-SEQUENCE:${first}`,
    `#EXT-X-DISCONTINUITY-SEQUENCE:${Math.ceil(first / pieces.length)}`,
    `#EXT-X-MAP:URI="head.mp4${query}"`,
    ...lines.flat(),
    "",
  ].join("\n");
}

export function livePiece(scene: string, name: string): Buffer | undefined {
  const { head, pieces } = filmOf(scene);
  if (name === "head.mp4") return head;
  const number = Number(/^(\d+)\.m4s$/.exec(name)?.[1] ?? NaN);
  return pieces[number % pieces.length]?.bytes;
}
